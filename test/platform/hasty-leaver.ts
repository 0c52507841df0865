// The application that ends without having said goodbye to its browser.

import { createBackgroundBrowser } from '../../src/platform/platform.ts';

const [profileDir, port] = process.argv.slice(2);
await createBackgroundBrowser({ profileDir, port: Number(port) }).start();
process.exit();

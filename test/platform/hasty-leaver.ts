// An application that ends without closing its browser.

import { createBackgroundBrowser } from '../../src/platform/platform.ts';

const [profileDir, port] = process.argv.slice(2);
await createBackgroundBrowser({ profileDir, port: Number(port) }).start();
process.exit();

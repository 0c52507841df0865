// A minimal application with a window: opens it, reports that, and waits for its end.

import { findBrowser, openWindow } from '../../src/platform/platform.ts';

const [profileDir, port] = process.argv.slice(2);
await openWindow({
  browserPath: findBrowser(),
  profileDir,
  pagesDir: profileDir,
  globalName: 'app',
  methods: {},
  subscriptions: {},
  handle() {},
  size: { width: 1100, height: 900 },
  minimum: { width: 860, height: 720 },
  iconClass: 'an-app',
  headless: true,
  port: Number(port),
  log() {},
});
console.log('open');

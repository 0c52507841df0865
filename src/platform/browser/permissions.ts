// What pages may do without asking. A question would wait in a window that nobody looks at, and files would
// pile up among the user's downloads.

import type { CDPSession } from 'puppeteer-core';

const ASKED_FOR = [
  'notifications',
  'geolocation',
  'camera',
  'microphone',
  'midi',
  'idle-detection',
  'local-fonts',
  'window-management',
  'clipboard-read',
];

/** Lasts as long as the session. Only `clipboardSites` may read and write the clipboard. */
export async function restrictPages(session: CDPSession, clipboardSites: string[]): Promise<void> {
  const set = (name: string, setting: 'denied' | 'granted', origin?: string) =>
    // An engine that does not know a permission never asks for it either.
    session.send('Browser.setPermission', { permission: { name }, setting, origin }).catch(() => {});
  await session.send('Browser.setDownloadBehavior', { behavior: 'deny' });
  await Promise.all(ASKED_FOR.map((name) => set(name, 'denied')));
  await Promise.all(
    clipboardSites.flatMap((site) =>
      ['clipboard-read', 'clipboard-write'].map((name) => set(name, 'granted', site)),
    ),
  );
}

/** Lets the user decide what a page may do, and keep files, while they look at it. */
export async function trustUser(session: CDPSession): Promise<void> {
  await session.send('Browser.resetPermissions');
  await session.send('Browser.setDownloadBehavior', { behavior: 'default' });
}

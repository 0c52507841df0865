// What pages may do without asking. A question would be shown in a window that nobody sees, and downloads
// would fill the user's folder.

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

/** Valid as long as the session. Only `clipboardSites` may use the clipboard. */
export async function restrictPages(session: CDPSession, clipboardSites: string[]): Promise<void> {
  const set = (name: string, setting: 'denied' | 'granted', origin?: string) =>
    // If an engine does not know a permission, its pages cannot ask for it either.
    session.send('Browser.setPermission', { permission: { name }, setting, origin }).catch(() => {});
  await session.send('Browser.setDownloadBehavior', { behavior: 'deny' });
  await Promise.all(ASKED_FOR.map((name) => set(name, 'denied')));
  await Promise.all(
    clipboardSites.flatMap((site) =>
      ['clipboard-read', 'clipboard-write'].map((name) => set(name, 'granted', site)),
    ),
  );
}

/** While the user is looking at a page, they can decide themselves about permissions and downloads. */
export async function trustUser(session: CDPSession): Promise<void> {
  await session.send('Browser.resetPermissions');
  await session.send('Browser.setDownloadBehavior', { behavior: 'default' });
}

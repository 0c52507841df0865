// What pages may do without asking. A question would wait unseen in a window that nobody looks at.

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
export async function refuseQuestions(session: CDPSession, clipboardSites: string[]): Promise<void> {
  const set = (name: string, setting: 'denied' | 'granted', origin?: string) =>
    // An engine that does not know one of them asks nothing about it either.
    session.send('Browser.setPermission', { permission: { name }, setting, origin }).catch(() => {});
  await Promise.all(ASKED_FOR.map((name) => set(name, 'denied')));
  await Promise.all(
    clipboardSites.flatMap((site) =>
      ['clipboard-read', 'clipboard-write'].map((name) => set(name, 'granted', site)),
    ),
  );
}

// The minimised window in which each view is a background tab. An empty tab is always in front. So if the
// user opens the window by accident, no view is visible, and closing a view never closes the window.

import { randomUUID } from 'node:crypto';
import type { CDPSession } from 'puppeteer-core';

export interface HostWindow {
  anchorId: string;
  /** Opens a hidden tab. Its address is unique, so that the library's page object for it can be found. */
  openTab(): Promise<{ targetId: string; url: string }>;
  /** Minimises the window, even if a page has brought it to the front. */
  park(): Promise<void>;
  /** Minimises the window that contains a tab. */
  minimise(targetId: string): Promise<void>;
  /** Shows the window normally, with this tab in front. */
  show(targetId: string): Promise<void>;
}

const UNSEEN = { newWindow: true, windowState: 'minimized' };

/** `anchorId` is a tab of the existing window, if there is one. */
export async function openHostWindow(session: CDPSession, anchorId?: string): Promise<HostWindow> {
  const create = async (url: string, options: object = {}) => {
    const { targetId } = await session.send('Target.createTarget', { url, background: true, ...options });
    return { targetId, url };
  };
  const windowOf = async (targetId: string) =>
    (await session.send('Browser.getWindowForTarget', { targetId })).windowId;
  const setState = (windowId: number, windowState: 'minimized' | 'normal') =>
    session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });

  const anchor = anchorId ?? (await create('data:text/html,<title>Tarvo AI agents</title>', UNSEEN)).targetId;
  const host = await windowOf(anchor);
  let shown = host;
  return {
    anchorId: anchor,
    async openTab() {
      const tab = await create(`data:,${randomUUID()}`);
      if ((await windowOf(tab.targetId)) === host) return tab;
      // The user has opened another window of this browser, and the new tab was created there.
      await session.send('Target.closeTarget', { targetId: tab.targetId });
      return create(`data:,${randomUUID()}`, UNSEEN);
    },
    async park() {
      // The empty tab must be activated first. Otherwise the view in front of the minimised window would
      // count as visible.
      await session.send('Target.activateTarget', { targetId: anchor });
      await setState(host, 'minimized');
      if (shown !== host) await setState(shown, 'minimized');
      shown = host;
    },
    async minimise(targetId) {
      await setState(await windowOf(targetId), 'minimized');
    },
    async show(targetId) {
      shown = await windowOf(targetId);
      await setState(shown, 'normal');
      await session.send('Target.activateTarget', { targetId });
    },
  };
}

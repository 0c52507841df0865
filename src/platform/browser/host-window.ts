// The minimised window in which every view is a tab in the background. An empty tab stays in front, so
// that bringing the window up by accident shows no view, and closing a view never closes the window.

import { randomUUID } from 'node:crypto';
import type { CDPSession } from 'puppeteer-core';

export interface HostWindow {
  anchorId: string;
  /** Opens a tab that nobody sees. Its address is unique, so that the client's page for it can be found. */
  openTab(): Promise<{ targetId: string; url: string }>;
  /** Puts the window out of sight, even after a page brought it up. */
  park(): Promise<void>;
  /** Puts the window that a tab is in out of sight, whichever it is. */
  minimise(targetId: string): Promise<void>;
  /** Shows the window as an ordinary one with this tab in front. */
  show(targetId: string): Promise<void>;
}

const UNSEEN = { newWindow: true, windowState: 'minimized' };

/** `anchorId` names a tab of the window when there is one already. */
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
      // The user has opened a window of this browser, and the new tab went there.
      await session.send('Target.closeTarget', { targetId: tab.targetId });
      return create(`data:,${randomUUID()}`, UNSEEN);
    },
    async park() {
      // First the empty tab: a view in front of a minimised window would count as the one being looked at.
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

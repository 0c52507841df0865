// The minimised window in which every view is a tab in the background. An empty tab stays in front, so
// that bringing the window up by accident shows no view, and closing a view never closes the window.

import type { CDPSession } from 'puppeteer-core';

export interface HostWindow {
  anchorId: string;
  /** Whether a tab lies in this window. */
  holds(targetId: string): Promise<boolean>;
  /** Puts the window out of sight; also after a page brought it up. */
  park(): Promise<void>;
  /** Shows the window as an ordinary one with this tab in front. */
  show(targetId: string): Promise<void>;
}

/** `anchorId` names the tab of a window that is there already. */
export async function openHostWindow(session: CDPSession, anchorId?: string): Promise<HostWindow> {
  const targetId = anchorId ?? (await openAnchor(session));
  const { windowId } = await session.send('Browser.getWindowForTarget', { targetId });
  const setState = (windowState: 'minimized' | 'normal') =>
    session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } });
  return {
    anchorId: targetId,
    async holds(id) {
      return (await session.send('Browser.getWindowForTarget', { targetId: id })).windowId === windowId;
    },
    async park() {
      // First the tab: a view in front of a minimised window would count as the one being looked at.
      await session.send('Target.activateTarget', { targetId });
      await setState('minimized');
    },
    async show(id) {
      await setState('normal');
      await session.send('Target.activateTarget', { targetId: id });
    },
  };
}

async function openAnchor(session: CDPSession): Promise<string> {
  const { targetId } = await session.send('Target.createTarget', {
    url: 'data:text/html,<title>Tarvo AI agents</title>',
    newWindow: true,
    windowState: 'minimized',
    background: true,
  });
  return targetId;
}

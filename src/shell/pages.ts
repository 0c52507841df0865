// The application's window and the page in it: sign-in, main or onboarding, one at a time, and what
// each is told once it has loaded.

import type { AppWindow } from '../platform/platform.ts';
import type { Agent, Handlers, LogEntry, UpdateStatus } from '../shared/shared.ts';
import { changeAgents, findAgent, type Host } from '../store/store.ts';
import type { Automation, LiveAgents } from './automation.ts';

const INTRO_DELAY = 400;

export interface PagesOptions {
  automation: Automation;
  liveAgents: LiveAgents;
  openWindow(): Promise<AppWindow>;
  /** Takes the agents' browser off the window. */
  hideBrowserOverlay(): void;
  /** Tells of the messages and e-mails that are on their way. */
  tellSends(): void;
  logHistory(): LogEntry[];
  updateStatus(): UpdateStatus;
  /** The window's page is being left, and everything that was open in it is gone. */
  onPageLeft(): void;
  /** The user has closed the window. */
  onClosed(wasQuit: boolean): void;
}

export interface Pages {
  openSignIn(): Promise<void>;
  openDashboard(
    highlightAgentId?: string | null,
    options?: { openOutreach?: boolean; openActions?: boolean },
  ): Promise<void>;
  openOnboarding(agentId?: string | null): Promise<void>;
  /** Brings the window to the user, or a new one with the last page when it was closed. */
  comeForward(): Promise<void>;
  /** The window, when there is one. */
  window(): AppWindow | undefined;
  handlers: Handlers;
}

export function createPages(host: Host, options: PagesOptions): Pages {
  const { automation, liveAgents } = options;
  let window: AppWindow | undefined;
  let opening: Promise<AppWindow> | undefined;
  /** Loads the present page again, after its process has crashed. */
  let again: () => Promise<void> = async () => {};

  /** The open window, or a new one. */
  const ready = async () => {
    if (window?.isOpen()) return window;
    opening ??= options.openWindow().finally(() => {
      opening = undefined;
    });
    const opened = await opening;
    if (opened !== window) {
      window = opened;
      opened.onResized(() => host.emit('browser-bounds-resync', undefined));
      opened.onPageLeft(options.onPageLeft);
      opened.onCrashed(() => again().catch(() => {}));
      opened.onClosed((wasQuit) => {
        options.onPageLeft();
        options.onClosed(wasQuit);
      });
      if (!opened.isOpen()) options.onClosed(true);
    }
    return opened;
  };

  /** `greet` tells the page what it begins with; it runs once the page listens. */
  const show = (page: string, greet: () => unknown): Promise<void> => {
    again = async () => {
      options.hideBrowserOverlay();
      const opened = await ready();
      if (await opened.load(`${page}/index.html`)) await greet();
    };
    return again();
  };

  /**
   * Agents pause while the user edits them, and go on when the user leaves without saving or the page
   * crashes.
   */
  const endEditing = () => {
    const left = changeAgents(host.store, ({ pausedForEditing }) =>
      pausedForEditing ? { pausedForEditing: undefined } : undefined,
    );
    for (const { id } of left) automation.startAgentScheduler(id);
  };

  const openDashboard: Pages['openDashboard'] = (highlight = null, { openOutreach, openActions } = {}) => {
    endEditing();
    // The agents are read while the page loads.
    liveAgents.all().catch(() => {}); // the page's greeting asks for them again
    return show('main', async () => {
      const shown = again;
      const agents = await liveAgents.all();
      if (again !== shown) return;
      const user = host.session.currentUser();
      host.emit('init', {
        agents,
        user,
        highlightAgentId: highlight,
        openOutreachAgentId: openOutreach ? highlight : null,
        openActionsAgentId: openActions ? highlight : null,
      });
      automation.tellRuns();
      options.tellSends();
      // The page that was open when the session ended showed this notice, and is gone.
      if (!user) host.emit('session-expired', undefined);
      if (options.logHistory().length > 0) host.emit('log-history', options.logHistory());
      if (options.updateStatus().state !== 'idle') host.emit('update-status', options.updateStatus());
      setTimeout(() => {
        if (again === shown && !host.store.getFlag('hasSeenIntro')) host.emit('show-intro', undefined);
      }, INTRO_DELAY);
    });
  };

  const openOnboarding: Pages['openOnboarding'] = async (agentId) => {
    endEditing();
    const agent = agentId ? findAgent(host.store, agentId) : undefined;
    if (agent?.platform === 'email-outreach') return openDashboard(agent.id, { openOutreach: true });
    if (agent?.schedulerOn) automation.holdForEditing(agent.id);
    const id = agent?.id ?? `agent-${Date.now()}`;
    return show('onboarding', () => {
      // The agent is read as it is stored now: the page may have saved it before it crashed.
      const stored = findAgent(host.store, id);
      const init = stored
        ? ({ ...stored, isNew: false } as Agent & { isNew: false })
        : ({ agentId: id, isNew: true } as const);
      host.emit('onboarding-init', init);
    });
  };

  /** Answers at once, without waiting for the next page: the page that asked is replaced by it. */
  const answered = (loading: Promise<void>) => {
    loading.catch((error: Error) =>
      host.sendLog({ level: 'error', msg: `The page could not be opened: ${error.message}` }),
    );
    return { ok: true } as const;
  };

  return {
    openSignIn: () => show('signin', () => {}),
    openDashboard,
    openOnboarding,
    comeForward: async () => (window?.isOpen() ? window.focus() : again()),
    window: () => (window?.isOpen() ? window : undefined),
    handlers: {
      'open-dashboard': (id) => answered(openDashboard(id)),
      'open-dashboard-outreach': (id) => answered(openDashboard(id, { openOutreach: true })),
      'open-dashboard-actions': (id) => answered(openDashboard(id, { openActions: true })),
      'open-onboarding': (id) => answered(openOnboarding(id)),
      'add-agent': () => answered(openOnboarding()),
    },
  };
}

// The application's window and its current page (sign-in, main or onboarding), and the data that each page
// gets once it has loaded.

import type { AppWindow } from '../platform/platform.ts';
import type { Agent, Handlers, LogEntry, UpdateStatus } from '../shared/shared.ts';
import { changeAgents, findAgent, type Host } from '../store/store.ts';
import type { Automation, LiveAgents } from './automation.ts';

const INTRO_DELAY = 400;

export interface PagesOptions {
  automation: Automation;
  liveAgents: LiveAgents;
  openWindow(): Promise<AppWindow>;
  /** Removes the agents' browser from the window. */
  hideBrowserOverlay(): void;
  /** Tells the page which messages and e-mails are being sent. */
  tellSends(): void;
  logHistory(): LogEntry[];
  updateStatus(): UpdateStatus;
  /** The page is being left, so everything that was open in it is closed. */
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
  /** Brings the window to the front. If it was closed, opens a new one with the last page. */
  comeForward(): Promise<void>;
  /** The window, if there is one. */
  window(): AppWindow | undefined;
  handlers: Handlers;
}

export function createPages(host: Host, options: PagesOptions): Pages {
  const { automation, liveAgents } = options;
  let window: AppWindow | undefined;
  let opening: Promise<AppWindow> | undefined;
  /** Loads the current page again, after its process has crashed. */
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

  /** `greet` sends the first data to the page. It is called once the page is listening. */
  const show = (page: string, greet: () => unknown): Promise<void> => {
    again = async () => {
      options.hideBrowserOverlay();
      const opened = await ready();
      if (await opened.load(`${page}/index.html`)) await greet();
    };
    return again();
  };

  /**
   * Agents are paused while the user edits them. They continue when the user leaves without saving, or when
   * the page crashes.
   */
  const endEditing = () => {
    const left = changeAgents(host.store, ({ pausedForEditing }) =>
      pausedForEditing ? { pausedForEditing: undefined } : undefined,
    );
    for (const { id } of left) automation.startAgentScheduler(id);
  };

  const openDashboard: Pages['openDashboard'] = (highlight = null, { openOutreach, openActions } = {}) => {
    endEditing();
    // Starts reading the agents while the page loads.
    liveAgents.all().catch(() => {}); // errors are reported by the second call below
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
      // The page that first showed this notice has been replaced.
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
      // Read the agent again, since the page may have saved it before it crashed.
      const stored = findAgent(host.store, id);
      const init = stored
        ? ({ ...stored, isNew: false } as Agent & { isNew: false })
        : ({ agentId: id, isNew: true } as const);
      host.emit('onboarding-init', init);
    });
  };

  /** Answers at once and does not wait for the next page, since that page replaces the one that asked. */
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

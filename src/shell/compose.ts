// Creates all services of the application before a page can call them, and gives each what it needs. A new
// service needs two lines here: one that creates it, and one that registers its requests.

import { createAgents } from '../agents/agents.ts';
import { createBacklog, createCalendar } from '../backlog/backlog.ts';
import { createBrowser } from '../browser/browser.ts';
import { createBuilder, createTrials, rememberedCompany } from '../builder/builder.ts';
import { createEmail } from '../email/email.ts';
import { createActivity, createEngine, type TimedJob } from '../engine/engine.ts';
import {
  awaitsProfile,
  createCompanyWriter,
  createFirstReader,
  createGithubRequests,
  createLearning,
  createLlm,
  createSiteReader,
  createWebResearch,
  createWebSearch,
  refreshIcpInBackground,
  sweepVisionCache,
  visionCacheDir,
} from '../generation/generation.ts';
import { createManagement } from '../management/management.ts';
import { createMessaging } from '../messaging/messaging.ts';
import { createOutreach } from '../outreach/outreach.ts';
import {
  type AppWindow,
  createSleepBlocker,
  hasNetwork,
  openAddress,
  openFolder,
  type SecretBox,
} from '../platform/platform.ts';
import { type Handlers, messageOf, several, tryOrLog } from '../shared/shared.ts';
import { platformLogins } from '../sites/sites.ts';
import { createStore, type Host, onceReadable, shortenOldLogs } from '../store/store.ts';
import { createAccount, findBackend } from './account/account.ts';
import { agentServices } from './agent-services.ts';
import { agentRequests, type SessionPause } from './agents.ts';
import { createLiveAgents } from './automation.ts';
import { createForgetting } from './forgetting.ts';
import { createLog } from './log.ts';
import { createPages, type Pages } from './pages.ts';
import type { Registry } from './registry.ts';
import { createSaveDialog } from './save-dialog.ts';
import { settingsRequests } from './settings.ts';
import { createUpdates } from './updates.ts';
import { createWarnings } from './warnings.ts';

export interface AppEnvironment {
  appVersion: string;
  /** The user's data folder. */
  userDataDir: string;
  env: NodeJS.ProcessEnv;
  secrets: SecretBox;
  registry: Registry;
  /** Start with automation paused, until the user resumes it. */
  pauseAutomation: boolean;
  openWindow(): Promise<AppWindow>;
  onWindowClosed(wasQuit: boolean): void;
  /** A sign-in was completed. */
  onSignedIn(): Promise<void>;
  quit(): void;
}

export type Application = Awaited<ReturnType<typeof compose>>;

export async function compose(environment: AppEnvironment) {
  const { secrets, env } = environment;
  const store = await onceReadable(() => createStore(environment));
  const pause: SessionPause = {
    paused: environment.pauseAutomation || store.getFlag('protectionLost') === true,
  };

  // Services may send events to the window at any time, even before it exists.
  let pages: Pages | undefined;
  const emit: Host['emit'] = (event, payload) => {
    try {
      pages?.window()?.send(event, payload);
    } catch (error) {
      console.error(`[window] ${event}: ${messageOf(error)}`);
    }
  };
  const log = createLog({
    emit,
    activeRun: (agentId) => engine.activeRun(agentId),
    recordRunLog: (line) => activity.recordRunLog(line),
    toConsole: Boolean(env.TARVO_LOG_STDOUT),
  });
  const { warn, ...warnings } = createWarnings({ emit, sendLog: log.sendLog });
  const isPaused = () => pause.paused || account.isSignedOut();
  const account = createAccount(
    { store, emit, sendLog: log.sendLog },
    {
      apiBaseUrl: await findBackend(env, store.dataDir),
      secrets,
      openAddress,
      onSignedIn: environment.onSignedIn,
      async onSignedOut() {
        engine.cutOffRuns();
        await pages?.openSignIn();
      },
    },
  );

  const { TARVO_TEST_NETWORK: pretended } = env;
  const isOnline = pretended ? async () => pretended === '1' : hasNetwork;
  const saving = createSaveDialog(emit);
  const host: Host = {
    appVersion: environment.appVersion,
    packaged: false,
    store,
    session: account.session,
    sendLog: log.sendLog,
    logCalendar: log.logCalendar,
    emit,
    broadcastCalendarUpdate: (payload = {}) => emit('calendar-updated', payload),
    trackEvent: account.trackEvent,
    // Sites are opened in the browser, which may have a way out that this process does not have.
    hasNetwork: async () => (await isOnline()) || (!pretended && (await browser.hasNetwork())),
    chooseSavePath: saving.chooseSavePath,
    showAgentBrowser(agentId, label = null, { switchTab = true, askedAt, userOn } = {}) {
      if (browser.legacy) return;
      if (userOn === 'agent') browser.showAgentView();
      emit('show-agent-browser', { agentId, label, switchTab, askedAt, userOn });
    },
  };

  const outreach = createOutreach(host);
  const models = createLlm(host, { onSessionExpired: account.sessionExpired });
  const learning = createLearning(host, {
    llm: models.llm,
    markTargetRejected: (agent, url) => engine.rememberTarget(agent, { postUrl: url, tweetUrl: url }),
  });
  const browser = createBrowser(host, {
    window: () => pages?.window(),
    platforms: platformLogins,
    beginUserBrowserSession: (options) => engine.beginUserBrowserSession(options),
    endUserBrowserSession: (reason, only) => engine.endUserBrowserSession(reason, only),
    onWriting: () => engine.noteWriting(),
  });
  const scrapeSite = createSiteReader(browser);
  const company = createCompanyWriter(host, { llm: models.llm, scrapeSite });
  const email = createEmail(host, {
    secrets,
    env,
    openAddress,
    neverOnLinkedin: outreach.neverOnLinkedin,
    isPaused,
    isSignedOut: account.isSignedOut,
    isTextOpen: (...text) => engine.openTexts.has(...text),
    pickFiles: async (options) => (await pages?.window()?.pickFiles(options)) ?? [],
    chat: models.chatFor('email'),
    llm: models.llm,
    scrapeSite,
    company,
    stopAgentScheduler: (agentId) => engine.stopAgentScheduler(agentId),
    forgetAgent: (agentId) => forgetAgent(agentId),
    forgetEmails: (messageIds) => activity.forgetEmails(messageIds),
    buildAgentContext: (...agent) => engine.buildAgentContext(...agent),
    enqueueAgentRun: (...run) => engine.enqueueAgentRun(...run),
    busyReason: (agentId) => engine.busyReason(agentId),
    searchNow: (...run) => engine.searchNow(...run),
  });
  const activity = createActivity(host, { ...email, outreach });
  const search = createWebSearch({ userAgent: browser.buildChromeUA });
  const research = createWebResearch({ chat: models.llm, search });
  const modules = createAgents({
    ...models,
    research,
    search,
    outreach,
    store: host.store,
    emails: email.emailOutreachDb,
    listDrains: email.emailListDrains,
    stopCampaign: email.stopCampaign,
    integrations: () => email.withIntegrations({}),
    hasNetwork: isOnline,
  });
  const engine = createEngine(host, {
    modules,
    browser,
    outreach,
    activity,
    isPaused,
    isSignedOut: account.isSignedOut,
    firstReader: createFirstReader(models.chatFor('first-reader')),
    findTrouble: models.findTrouble,
    runDraftCycle: (...run) => backlog.runDraftCycle(...run),
    persistDraft: (...draft) => backlog.persistDraft(...draft),
    plannedToday: (...kind) => backlog.plannedToday(...kind),
    syncSoon: email.syncSoon,
    sleepBlocker: createSleepBlocker('Tarvo AI', 'Agents are going to run'),
    testHang: env.TARVO_TEST_HANG,
  });
  const backlog = createBacklog(host, {
    modules,
    engine,
    browser,
    activity,
    llm: models.llm,
    research,
    isPaused,
  });
  const own = agentServices(modules, {
    ...engine,
    host,
    isPaused,
    legacy: browser.legacy,
    isBusy: () => !engine.isIdle(),
    recordFeedback: learning.record,
    missingLogin: browser.missingLogin,
    drafts: backlog,
  });
  const updates = createUpdates(host, {
    fakeVersion: env.TARVO_FAKE_UPDATE,
    isIdle: () => engine.isIdle() && !email.isAtWork(),
    quit: environment.quit,
  });
  const forgetAgent = createForgetting({
    keepers: [engine, backlog, outreach, email, activity, store, rememberedCompany(store)],
    isBusy: (agentId) => engine.busyReason(agentId) !== undefined,
  });
  const liveAgents = createLiveAgents(store, engine);
  const messaging = createMessaging(host, {
    isPaused,
    modules,
    engine,
    browser,
    outreach,
    recordFeedback: learning.record,
    copyText: async (text) => pages?.window()?.clipboard.writeText(text),
  });
  pages = createPages(host, {
    automation: engine,
    liveAgents,
    openWindow: environment.openWindow,
    onPageLeft: engine.openTexts.closeAll,
    onClosed: environment.onWindowClosed,
    hideBrowserOverlay: browser.hideBrowserOverlay,
    tellSends() {
      messaging.tellSends();
      email.tellSends();
      backlog.tellSends();
    },
    logHistory: log.history,
    updateStatus: updates.status,
  });

  const management = createManagement(host, {
    invoke: environment.registry.invoke,
    loadAgentState: engine.loadAgentState,
    recordFeedback: learning.record,
    outreach,
    engine,
  });

  const requests: Handlers[] = [
    management.handlers,
    account.handlers,
    log.handlers,
    warnings.handlers,
    outreach.handlers,
    models.handlers,
    learning.handlers,
    createGithubRequests({ pickFolder: async (title) => (await pages?.window()?.pickFolder(title)) ?? null }),
    company.handlers,
    browser.handlers,
    engine.handlers,
    backlog.handlers,
    messaging.handlers,
    createCalendar(host, { activity, outreach, emails: email.calendar }),
    ...email.handlers,
    activity.handlers,
    saving.handlers,
    createBuilder(host, { ...engine, browser, llm: models.llm, company, schedules: engine }).handlers,
    createTrials(host, {
      ...backlog,
      modules,
      browser,
      outreach,
      emails: email.emailOutreachDb,
      desk: engine,
      drafts: backlog,
    }),
    updates.handlers,
    pages.handlers,
    agentRequests(host, engine, liveAgents, pause, forgetAgent),
    settingsRequests(host, { openAddress, openFolder }),
    ...own.map(({ handlers }) => handlers),
  ];
  requests.forEach(environment.registry.register);

  const jobs: TimedJob[] = [
    ...engine.jobs,
    ...backlog.jobs,
    ...messaging.jobs,
    ...email.jobs,
    ...own.flatMap(({ jobs }) => jobs),
    {
      name: 'outreach',
      at: '0 3 * * *',
      run() {
        const archived = outreach.archiveResolved();
        if (archived === 0) return;
        const drafts = several(archived, 'sent/skipped draft');
        host.sendLog({ level: 'info', msg: `Tidied outreach queue — archived ${drafts}.` });
      },
    },
    {
      name: 'ideal customers',
      at: '7 * * * *',
      firstAfter: 60_000,
      run() {
        if (isPaused()) return;
        for (const agent of store.loadAgents().filter(awaitsProfile)) {
          refreshIcpInBackground(host, company, agent);
        }
      },
    },
    {
      name: 'old logs',
      at: '45 3 * * *',
      firstAfter: 30_000,
      run: () =>
        shortenOldLogs(store.loadAgents().map(({ id, platform }) => store.getStateFile(id, platform))),
    },
    { name: 'vision', at: '30 3 * * *', firstAfter: 0, run: () => sweepVisionCache(visionCacheDir(store)) },
  ];

  return {
    host,
    warn,
    /** Pauses automation until the user resumes it, even after a restart. */
    pauseUntilResumed() {
      pause.paused = true;
      tryOrLog('that automation waits', () => store.setFlag('protectionLost', true));
    },
    account,
    browser,
    email,
    engine,
    management,
    pages,
    jobs,
  };
}

// All kinds of agents at work on the stand-ins of their sites, with the real run engine, backlog and calls of the
// model, and what their cards say afterwards. Only the window is missing.

import type { Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import { sampleAgents } from '../../scripts/sandbox/agents.ts';
import { answer } from '../../scripts/sandbox/model.ts';
import { UNPAID } from '../../scripts/sandbox/unpaid.ts';
import { createAgents } from '../../src/agents/agents.ts';
import { createBacklog } from '../../src/backlog/backlog.ts';
import type { AgentBrowser } from '../../src/browser/browser.ts';
import { createLogins } from '../../src/browser/logins.ts';
import { createEngine } from '../../src/engine/engine.ts';
import { createFirstReader, createLlm, providerEndpoints } from '../../src/generation/generation.ts';
import { CONDITIONS, conditionOf } from '../../src/pages/main/agent-state.ts';
import { splitWords } from '../../src/platform/browser/words.ts';
import type { Agent, LiveAgent, PlatformKey } from '../../src/shared/shared.ts';
import { platformLogins } from '../../src/sites/sites.ts';
import { findAgent } from '../../src/store/store.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';
import { createFacebook } from '../doubles/facebook/facebook.ts';
import { hurry } from '../doubles/hurry.ts';
import { createInstagram } from '../doubles/instagram/instagram.ts';
import { createLinkedIn } from '../doubles/linkedin/linkedin.ts';
import { startLlm } from '../doubles/llm.ts';
import { createReddit } from '../doubles/reddit/reddit.ts';
import { type Site, serveSites } from '../doubles/sites.ts';
import { createThreads } from '../doubles/threads/threads.ts';
import { createX } from '../doubles/x/x.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';

const ACCOUNT = 'maya_builds';

function createDoubles() {
  const thinks = 20;
  return {
    x: createX({ thinks }),
    threads: createThreads({ thinks }),
    instagram: createInstagram({ thinks }),
    facebook: createFacebook({ thinks }),
    linkedin: createLinkedIn({ thinks }),
    reddit: createReddit({ thinks }),
  };
}
type Doubles = ReturnType<typeof createDoubles>;

const HOSTS: Record<string, keyof Doubles> = {
  'x.com': 'x',
  'twitter.com': 'x',
  'threads.com': 'threads',
  'threads.net': 'threads',
  'instagram.com': 'instagram',
  'facebook.com': 'facebook',
  'linkedin.com': 'linkedin',
  'reddit.com': 'reddit',
};

/** One browser for all tests of a file. Close it in `afterAll`. */
export async function openWorld() {
  let doubles = createDoubles();
  const site =
    (name: keyof Doubles): Site =>
    (request) =>
      world.isDown
        ? { status: 503, body: '<h1>503 Service Unavailable</h1>' }
        : world.wantsTerms && request.method === 'GET'
          ? TERMS
          : doubles[name].site(request);
  const sites = await serveSites(
    Object.fromEntries(Object.entries(HOSTS).map(([host, name]) => [host, site(name)])),
  );
  const chromium = await launchTestBrowser({ args: splitWords(sites.browserArgs) });
  const [page] = await chromium.pages();
  page.close = async () => {}; // all work uses this one page
  const llm = await startLlm(answer);

  /** An agent of this kind, with everything as new. */
  async function employ(platform: PlatformKey, settings: Partial<Agent> = {}, modelUrl = llm.url) {
    doubles = createDoubles();
    doubles.reddit.write(UNPAID);
    Object.assign(world, { wantsTerms: false, isDown: false });
    Object.assign(llm, { answer, judgesTexts: true });
    await chromium.deleteMatchingCookies(...(await chromium.cookies()));
    const { x, threads, instagram, facebook, linkedin, reddit } = doubles;
    const sessions = [x, threads, instagram, facebook].flatMap((double) => double.session(ACCOUNT));
    await chromium.setCookie(...sessions, reddit.session(ACCOUNT), ...linkedin.session('maya-brandt'));
    await page.goto('about:blank');
    hurry(page);
    return start(page, modelUrl, platform, settings);
  }
  const world = {
    llm,
    /** All sites show nothing but new terms that have to be accepted. */
    wantsTerms: false,
    /** The servers of all sites only answer with an error. */
    isDown: false,
    get sites() {
      return doubles;
    },
    /** How many pages and other things the sites were asked for. */
    requests: () => sites.requests.length,
    employ,
    async close() {
      await chromium.close();
      await Promise.all([llm.close(), sites.close()]);
    },
  };
  return world;
}

const TERMS =
  '<!doctype html><title>.</title><h1>Nos conditions ont changé</h1><form><button>Accepter</button></form>';

function start(page: Page, modelUrl: string, platform: PlatformKey, settings: Partial<Agent>) {
  const { host, store } = testHost();
  Object.assign(host.session, { getStoredToken: () => null, withTarvoAi: <T>(config: T) => config });
  const sample = sampleAgents('').find((agent) => agent.platform === platform) as Agent;
  const agent: Agent = {
    ...sample,
    aiProvider: 'openai',
    apiKey: 'sk-of-the-user',
    openaiModel: 'gpt-9',
    schedulerOn: true,
    postFreqHrs: 4,
    automationSchedule: null,
    visionEnabled: false,
    generateImages: false,
    ...settings,
  };
  store.saveAgents([agent]);

  const outreach = temporaryOutreach();
  const models = createLlm(host, { onSessionExpired() {}, endpoints: providerEndpoints(modelUrl) });
  const research = {
    generateResearchQuery: async () => null,
    fetchTrendingContext: async () => null,
  };
  const modules = createAgents({ ...models, research, outreach, store } as never);
  const { missingLogin, persistPlatformLoginStatus } = createLogins(host, platformLogins);
  const browser = {
    legacy: false,
    ensureBrowserRunning: async () => {},
    getAgentPage: async () => page,
    getPaintingAgentPage: async () => page,
    launchOrConnectBrowser: async () => ({ newPage: async () => page }),
    newHiddenPage: async () => ({ page, close: async () => {} }),
    recycleView: async () => {},
    restAgentPage() {},
    setTaskVisible() {},
    missingLogin,
    persistPlatformLoginStatus,
  } as unknown as AgentBrowser;
  const activity = { beginRun() {}, finishRun() {}, persistAgentActivity() {} };
  const isPaused = () => false;
  const engine = createEngine(host, {
    modules,
    browser,
    outreach,
    activity,
    isPaused,
    firstReader: createFirstReader(models.chatFor('first-reader')),
    findTrouble: models.findTrouble,
    runDraftCycle: (...run) => backlog.runDraftCycle(...run),
    persistDraft: (...draft) => backlog.persistDraft(...draft),
    plannedToday: (...kind) => backlog.plannedToday(...kind),
    limits: { gapMs: 0, spacingMs: 0 },
  });
  const backlog = createBacklog(host, {
    modules,
    engine,
    browser,
    activity,
    isPaused,
    research: research as never,
    llm: models.llm,
  });
  if (agent.schedulerOn) engine.startAgentScheduler(agent.id);
  onTestFinished(engine.cutOffRuns);

  const live = () => ({ ...findAgent(store, agent.id), ...engine.live(agent.id) }) as LiveAgent;
  return {
    agent,
    engine,
    backlog,
    outreach,
    store,
    lines: () =>
      (host.sendLog as unknown as { mock: { calls: [{ msg: string }][] } }).mock.calls.map(
        ([line]) => line.msg,
      ),
    drafts: () => [...backlog.draftsOf(agent.id), ...outreach.listMessages(agent.id)],
    run: (force = true) => engine.enqueueAgentRun(agent.id, { force }),
    /** What the card says: the agent's state in a word, and the reason below it. */
    card() {
      const { idleReason, breakReason, lookAt, wayOut = lookAt && 'look there' } = live();
      const condition = conditionOf(live(), {});
      const reason = condition === 'logged-out' ? 'Log in' : (idleReason ?? breakReason ?? '');
      return [CONDITIONS[condition].word, wayOut && ` (${wayOut})`, reason && `: ${reason}`]
        .filter(Boolean)
        .join('');
    },
  };
}

export type WholeAgent = ReturnType<typeof start>;

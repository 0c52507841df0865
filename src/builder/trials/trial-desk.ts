// Tries out one piece of real work of an agent during its set-up: it searches, writes, and publishes what the
// user approves. The agent's own module does everything, as in a run; each site has a file that only defines
// its requests.

import { createHash } from 'node:crypto';
import type { AgentBrowser } from '../../browser/browser.ts';
import {
  type AgentModules,
  follow,
  moduleFor,
  type OutreachAgent,
  type PublishItem,
  publishText,
  type Target,
  type WorkDesk,
} from '../../engine/engine.ts';
import { githubCheckForPost } from '../../generation/generation.ts';
import type { AccountBook } from '../../outreach/outreach.ts';
import {
  type Agent,
  type AgentEvents,
  DAY,
  type DraftContext,
  friendlyPageError,
  type LogLevel,
  messageOf,
  type OnboardingConfig,
  type PlatformKey,
  withoutEmpty,
} from '../../shared/shared.ts';
import { SendError } from '../../sites/sites.ts';
import { findAgent, type Host } from '../../store/store.ts';

export interface TrialServices {
  modules: AgentModules;
  desk: WorkDesk;
  browser: Pick<AgentBrowser, 'duringTrial'>;
}

export interface Search {
  /** The log line for the time in which the agent searches. */
  searching: string;
  /** The message to the user when nothing fits. */
  nothing: string;
  /** Takes the best post even if none really fits. */
  mustPick?: boolean;
  /** Posts that the user passed over. */
  skipped?: { excludeIds?: string[]; excludeKeys?: string[] };
  /** A newer search with this name silently replaces an older one. */
  onlyLatest?: string;
}

interface Refused {
  ok: false;
  error: string;
  /** A short code for the reason, such as `other-account`. */
  code?: string;
}

export const refusalOf = (error: unknown): Refused => ({
  ok: false,
  error: friendlyPageError(messageOf(error)),
  ...(error instanceof SendError && { code: error.code }),
});

export interface TrialDesk {
  find(
    kind: PlatformKey,
    ob: OnboardingConfig,
    search: Search,
  ): Promise<{ ok: true; target: Target } | Refused | Superseded>;
  /** Rejects when the model fails. */
  write(
    kind: PlatformKey,
    ob: OnboardingConfig,
    context: DraftContext,
  ): Promise<{ text: string; reason: string }>;
  /**
   * Several versions of one post: about the user's latest commits if the agent writes about those, and
   * otherwise about a topic.
   */
  writePosts(
    kind: PlatformKey,
    ob: OnboardingConfig,
    post: { announce(topic: string): string; otherwise: string },
  ): Promise<{ topic: string; options: string[] }>;
  /**
   * Looks for one person and drafts a first message to them. The log lines of the search appear in the
   * agent's log.
   */
  findPerson(
    kind: PlatformKey,
    ob: OnboardingConfig,
    searching: string,
  ): ReturnType<OutreachAgent<never>['findOne']>;
  /** Writes another text for such a message. */
  rewrite(
    kind: PlatformKey,
    ob: OnboardingConfig,
    messageId: string | number,
  ): ReturnType<OutreachAgent<never>['rewrite']>;
  /** The agent with the settings that the user has entered so far. */
  describe(kind: PlatformKey, ob: OnboardingConfig): Agent;
  /** Publishes what the user approved. Several requests for the same text publish it once. */
  publish(
    kind: PlatformKey,
    agentId: string | undefined,
    publication: Approved,
  ): Promise<{ ok: true } | Refused>;
}

export interface Superseded extends Refused {
  superseded: true;
}

export interface Approved extends Pick<PublishItem, 'type' | 'content' | 'context'> {
  /** The log line for the time in which the text is published. */
  posting: string;
}

/** The name of the state file that all unsaved agents share, to continue their searches. */
const UNSAVED = 'trial';
const PURPOSE = 'trial_run';
/** The code that makes the page offer a new login. */
export const LOGIN_REQUIRED = 'login_required';
/** The error that makes the page start a new search. */
const SUPERSEDED = 'superseded';
/** Versions of a post to choose from. */
const OPTIONS_PER_POST = 3;

export function createTrialDesk(host: Host, { modules, desk, browser }: TrialServices): TrialDesk {
  const { store, sendLog } = host;
  const searches = new Map<string, number>();
  const inProgress = new Map<string, Promise<{ ok: true } | Refused>>();

  /**
   * The agent with the settings that the user has entered so far. The page does not need to know the other
   * stored fields.
   */
  const describe = (platform: PlatformKey, ob: OnboardingConfig): Agent => {
    const stored = ob.agentId ? findAgent(store, ob.agentId) : undefined;
    return { ...stored, ...ob, id: ob.agentId || UNSAVED, platform } as Agent;
  };

  const moduleOf = (kind: PlatformKey) => {
    const module = moduleFor(modules, kind);
    if (!module) throw new Error('This kind of agent cannot be tried out yet.');
    return module;
  };

  async function publish(agent: Agent, text: Omit<PublishItem, 'id'>): Promise<{ ok: true } | Refused> {
    const module = moduleOf(agent.platform);
    // An approved text is published even if the user leaves the page.
    const result = await browser.duringTrial(() =>
      desk.withPage(
        agent,
        (work) => publishText(work, module, { id: idOf(work.book, agent, text), ...text }),
        {
          purpose: PURPOSE,
          trigger: 'trial',
        },
      ),
    );
    if (result.ok) return { ok: true };
    const { error, reason: code } = result;
    return { ok: false, error: error || code || 'Could not publish.', code };
  }

  const outreachOf = (kind: PlatformKey) => {
    const { outreach } = moduleOf(kind);
    if (!outreach) throw new Error('This kind of agent cannot be tried out yet.');
    return outreach;
  };

  return {
    describe,

    async findPerson(kind, ob, searching) {
      const { emit, onModelCall, obstacle, isLoggedOut } = follow(kind, (event, line) => {
        if (event === 'log') sendLog({ ...(line as AgentEvents['log']), agentId: ob.agentId });
      });
      emit('log', { level: 'info', msg: searching });
      const options = { force: true, prospectsOverride: 1, campaignId: ob.campaignId ?? undefined };
      let isOver = () => false;
      const found = await browser.duringTrial((isLeft) => {
        isOver = isLeft;
        return desk.withPage(describe(kind, ob), (work) => outreachOf(kind).findOne(work), {
          emit,
          onModelCall,
          options,
          shouldStop: isLeft,
          purpose: PURPOSE,
        });
      });
      // The search was replaced by a newer one, so its result means nothing.
      if (!found.ok && isOver()) throw new Error(SUPERSEDED);
      // What kept the agent from looking does not mean that nobody fits.
      const reason = found.ok ? undefined : obstacle();
      if (reason) throw isLoggedOut() ? new SendError(reason, LOGIN_REQUIRED) : new Error(reason);
      return found;
    },

    async rewrite(kind, ob, messageId) {
      const work = desk.workFor(describe(kind, ob), { purpose: PURPOSE });
      return outreachOf(kind).rewrite(work, messageId);
    },

    async find(kind, ob, { searching, nothing, mustPick = false, skipped, onlyLatest }) {
      const ticket = (searches.get(onlyLatest ?? '') ?? 0) + 1;
      if (onlyLatest) searches.set(onlyLatest, ticket);
      let isLeft = () => false;
      const isOver = () => isLeft() || (onlyLatest !== undefined && searches.get(onlyLatest) !== ticket);
      const agent = describe(kind, ob);
      const { emit, onModelCall, obstacle, isLoggedOut } = follow(kind, (event, line) => {
        if (event === 'log' && !isOver()) {
          sendLog({ ...(line as AgentEvents['log']), agentId: ob.agentId });
        }
      });
      emit('log', { level: 'info', msg: searching });
      try {
        const { answers } = moduleOf(kind);
        const target = await browser.duringTrial((hasLeft) => {
          isLeft = hasLeft;
          return desk.withPage(
            agent,
            async (work) => {
              const config = { ...work.config, ...skipped };
              const own = { ...work, config } as typeof work;
              return (await answers?.find(own, { mustPick }))?.[0];
            },
            { emit, onModelCall, shouldStop: isOver, purpose: PURPOSE },
          );
        });
        if (isOver()) return { ok: false, error: SUPERSEDED, superseded: true };
        if (target) return { ok: true, target };
        const code = isLoggedOut() ? { code: LOGIN_REQUIRED } : {};
        return { ok: false, error: obstacle() ?? nothing, ...code };
      } catch (error) {
        return refusalOf(error);
      }
    },

    async write(kind, ob, context) {
      const work = desk.workFor(describe(kind, ob), { purpose: PURPOSE });
      const written = await moduleOf(kind).answers?.write(work, { context });
      return { text: written?.text ?? '', reason: written?.reason ?? '' };
    },

    async writePosts(kind, ob, { announce, otherwise }) {
      const work = desk.workFor(describe(kind, ob), { purpose: PURPOSE });
      const log = (level: LogLevel, msg: string) => sendLog({ level, msg, agentId: ob.agentId });
      const changes = await githubCheckForPost(ob, log, work.mayTell);
      const topics = withoutEmpty(ob.topics);
      const topic = changes ? 'github' : topics[Math.floor(Math.random() * topics.length)] || otherwise;
      if (!changes) log('info', announce(`"${topic.slice(0, 60)}"...`));
      const subject = changes ? { topic, changes } : { topic };
      return { topic, options: (await moduleOf(kind).posts?.write(work, subject, OPTIONS_PER_POST)) ?? [] };
    },

    async publish(kind, agentId, { posting, ...text }) {
      const key = JSON.stringify([kind, agentId, text]);
      const running = inProgress.get(key);
      if (running) return running;
      sendLog({ level: 'info', msg: posting, agentId });
      const stored = agentId ? findAgent(store, agentId) : undefined;
      const agent = { ...stored, id: agentId || UNSAVED, platform: kind } as Agent;
      const work = publish(agent, text)
        .catch(refusalOf)
        .then((answer) => {
          inProgress.delete(key);
          const [level, msg] = answer.ok
            ? (['info', `The ${text.type} is posted.`] as const)
            : (['warn', answer.error] as const);
          sendLog({ level, msg, agentId });
          return answer;
        });
      inProgress.set(key, work);
      return work;
    },
  };
}

/**
 * All versions of a text share one id, since the user may change the words between two attempts. While one of
 * them may already be published, no other one is sent.
 */
function idOf(
  book: Pick<AccountBook, 'attemptAt'>,
  { id, platform }: Agent,
  { type, content, context }: Pick<PublishItem, 'type' | 'content' | 'context'>,
): string {
  const answered = context.tweetUrl ?? context.postUrl;
  if (answered) {
    return `${id}-trial-${createHash('sha1').update(`${type} ${answered}`).digest('hex').slice(0, 16)}`;
  }
  for (let turn = 1; ; turn++) {
    const draftId = `${id}-trial-${platform}-${turn}`;
    const last = book.attemptAt(draftId);
    const isOver = last && (last.stage === 'confirmed' || Date.now() - last.at > DAY);
    if (!isOver || last.text === content) return draftId;
  }
}

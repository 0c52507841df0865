// Everything about one agent that helps a program to understand it: settings, login, recent actions, and
// waiting drafts. Parts that cannot be read are left out.

import {
  type Agent,
  type AgentState,
  type AnswerOf,
  accountFacts,
  type DayCounts,
  type DraftType,
  isDmKey,
  platformFacts,
  type StateLogEntry,
} from '../../shared/shared.ts';
import { configRevision, isUnreadable, type Store } from '../../store/store.ts';
import { dailyRoom, summarizeDmQueue } from '../dm-queue.ts';
import { plannedRuns } from '../next.ts';
import { type ManagementServices, trim } from '../route.ts';
import { effectiveSearchTerms, effectiveTargeting } from './effective.ts';
import { kindOf } from './guide.ts';

/**
 * Limits each list of waiting items separately, so an agent can show this many pending and this
 * many scheduled ones.
 */
const FEW = 5;

/**
 * The parts are read one after another, most of them through undefinedIfUnreadable, so that one
 * failure costs only its own part. The run state and the effective values are read without it, so
 * an error there fails the whole call.
 */
export async function agentDetail(
  store: Pick<Store, 'getStateFile' | 'loadScheduledRuns'>,
  { invoke, loadAgentState, engine }: ManagementServices,
  agent: Agent,
) {
  const agentId = agent.id;
  // Undefined after a failure, which becomes an empty list below. An empty pendingBacklog can
  // therefore mean that nothing waits or that the reading failed.
  const pending = await undefinedIfUnreadable(() => invoke('get-pending-backlog', agentId));
  // Sorted below before it is cut, so the earliest items are kept. An item without a time counts
  // as 0 and comes first: times of 30, none and 10 give none, 10, 30.
  const scheduled = await undefinedIfUnreadable(() => invoke('get-scheduled-items', agentId));
  // Later keys replace earlier ones, so the spread of loginOf must stay after that of the agent
  // for a fresh login result to win. Spreading undefined or false adds no keys, which is how the
  // parts for other platforms stay out.
  return {
    ...agent,
    configRevision: configRevision(agent),
    effectiveSearchTerms: effectiveSearchTerms(agent),
    effectiveTargeting: effectiveTargeting(agent),
    ...loginOf(agent, await undefinedIfUnreadable(() => invoke('check-agent-login', agentId))),
    run: engine.runStateOf(agent),
    plannedRuns: (await undefinedIfUnreadable(() => plannedRuns(store, agentId))) ?? [],
    state: (await undefinedIfUnreadable(state)) ?? null,
    pendingBacklog: (pending ?? []).slice(0, FEW).map(({ id, type, content, generatedAt, options }) => ({
      id,
      type,
      content: trim(content),
      generatedAt,
      optionCount: options?.length,
    })),
    scheduledBacklog: (scheduled ?? [])
      .toSorted((a, b) => (a.scheduledAt || 0) - (b.scheduledAt || 0))
      .slice(0, FEW)
      .map(({ id, type, content, scheduledAt, status }) => ({
        id,
        type,
        content: trim(content),
        scheduledAt,
        status,
      })),
    ...(isDmKey(agent.platform) && (await undefinedIfUnreadable(messages))),
    ...(agent.platform === 'email-outreach' && (await undefinedIfUnreadable(emails))),
    ...(agent.platform === 'instagram' && {
      curatedProfiles:
        (await undefinedIfUnreadable(() => invoke('get-instagram-watchlist', { agentId }))) ?? [],
    }),
  };

  // An unreadable file and a thrown error both end up as a state of null in the answer.
  function state() {
    const known = stateOf(agent, loadAgentState(agent));
    // If the file cannot be read, the state looks empty although it is not, so it is left out.
    return isUnreadable(store.getStateFile(agentId, agent.platform)) ? undefined : known;
  }

  // When the queue is refused, both keys are missing from the answer instead of being empty.
  async function messages() {
    const queue = await invoke('get-outreach-queue', { agentId });
    if (!queue.ok) return undefined;
    // Summarised from all messages of the answer, before the drafts are cut to a few.
    const { messages, summary } = summarizeDmQueue(queue.messages);
    // Wrapped on its own, so that failing statistics cost only the daily room and not the drafts
    // as well.
    const stats = await undefinedIfUnreadable(() => invoke('outreach-stats', { agentId }));
    return {
      outreachSummary: { ...summary, ...(stats && dailyRoom(stats)) },
      // The newest drafts, whatever the order of the queue.
      outreachDrafts: messages
        .toSorted((a, b) => b.id - a.id)
        .slice(0, FEW)
        .map((message) => ({
          id: message.id,
          handle: message.handle,
          platform: message.platform,
          status: message.status,
          actionType: message.actionType,
          relationshipState: message.relationshipState,
          requiresExplicitSend: message.requiresExplicitSend,
          canBulkSend: message.canBulkSend,
          draft: trim(message.draft),
          createdAt: message.createdAt,
        })),
    };
  }

  // Gives no summary, and keeps the order of the queue instead of sorting it.
  async function emails() {
    const queue = await invoke('get-email-queue', { agentId, limit: FEW });
    if (!queue.ok) return undefined;
    return {
      outreachDrafts: queue.messages
        .slice(0, FEW)
        .map(({ id, status, subject, bodyText, scheduledAt, createdAt }) => ({
          id,
          status,
          subject,
          bodyText: trim(bodyText),
          scheduledAt,
          createdAt,
        })),
    };
  }
}

/**
 * Takes a function and not a promise, so that errors thrown synchronously are caught as well.
 */
async function undefinedIfUnreadable<T>(read: () => T | Promise<T>): Promise<T | undefined> {
  try {
    // The await is needed: without it, a rejected promise would leave the function uncaught.
    return await read();
  } catch {
    return undefined;
  }
}

function loginOf(agent: Agent, answer: AnswerOf<'check-agent-login'> | undefined) {
  // Without an answer, the last known login stored on the agent is reported, with ok set to false.
  // A loggedIn of null means that nothing is known.
  if (!answer) {
    return {
      loginStatus: {
        ok: false,
        required: Boolean(accountFacts(kindOf(agent))),
        loggedIn: agent.loggedIn ?? null,
        checkedAt: agent.loginCheckedAt ?? null,
        source: agent.loginStatusSource ?? 'legacy',
      },
    };
  }
  // Adds no login fields at the top level, so those stored on the agent stay as they are.
  if (!answer.ok || !answer.required) return { loginStatus: answer };
  // Anything but true, including a missing value, counts as logged out.
  const loggedIn = answer.loggedIn === true;
  // lastLoggedInAt is set only after a positive check, so a negative one leaves the agent's
  // earlier time in place.
  return {
    loginStatus: answer,
    loggedIn,
    loginCheckedAt: answer.checkedAt,
    loginStatusSource: 'mcp-preflight',
    ...(loggedIn && { lastLoggedInAt: answer.checkedAt }),
  };
}

function stateOf(agent: Agent, state: AgentState & DayCounts) {
  // A kind without platform facts gets an empty list, and then all three counts are undefined.
  const { today = [] } = platformFacts(kindOf(agent)) ?? {};
  /** Each site has its own counter, but programs use one name for all of them. */
  const count = (what: DraftType) => {
    // Goes from the type to the name of the site's counter, and from there to the state. If the
    // entry for replies names the counter "x", count('reply') returns state.x. Undefined means
    // that there is no such counter, which differs from 0.
    const { count: name } = today.find(({ type }) => type === what) ?? {};
    return name && state[name];
  };
  return {
    date: state.date,
    lastActionAt: state.lastActionAt,
    postCount: count('post'),
    replyCount: count('reply'),
    commentCount: count('comment'),
    recentActions: state.log.slice(-10).map(actionOf),
  };
}

/**
 * Log entries keep their text and address under different names, and the first one present is
 * used. For the text an empty string counts as present, while for the address it is skipped.
 */
function actionOf(entry: StateLogEntry) {
  const text = entry.content ?? entry.draft ?? entry.reply ?? entry.comment ?? entry.post ?? entry.tweet;
  const addresses = [
    entry.url,
    entry.sourceUrl,
    entry.profileUrl,
    entry.postUrl,
    entry.repliedToUrl,
    entry.tweetUrl,
  ];
  return {
    type: entry.type,
    actionType: entry.actionType,
    at: entry.at,
    handle: entry.handle,
    messageId: entry.messageId,
    content: trim(text),
    url: addresses.find(Boolean),
  };
}

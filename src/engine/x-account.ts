// What the reply agents of one X account share: the day's limit, and whom the account has answered.

import type { Outreach } from '../outreach/outreach.ts';
import { type Agent, type CommonConfig, normHandle, type XState } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { type AgentModules, readState } from './module.ts';

type Store = Host['store'];

const MOST_REPLIES = 50;
const AUTHOR_REST_MS = 7 * 24 * 3600_000;

export function accountReplies(
  store: Store,
  { modules, outreach }: { modules: AgentModules; outreach: Pick<Outreach, 'getStore'> },
) {
  const answers = (agent: Agent) => agent.platform === 'twitter' || agent.platform === 'twitter-reply';
  const onAccount = (account: string) =>
    store.loadAgents().filter((agent) => answers(agent) && normHandle(agent.twitterHandle) === account);

  /** Drafts that wait for the user or for their time have taken their posts. */
  function noteDrafts(account: string, agents: Agent[]): void {
    const ledger = outreach.getStore();
    const [pending, scheduled] = [store.loadPendingBacklog(), store.loadScheduledBacklog()];
    const drafts = agents.flatMap(({ id }) => [...(pending[id] ?? []), ...(scheduled[id] ?? [])]);
    for (const { id, type, context, generatedAt } of drafts) {
      const post = /status\/(\d+)/.exec(context?.tweetUrl ?? '')?.[1];
      if (!post || type !== 'reply') continue;
      ledger.noteDraft(account, post, normHandle(context.author), id, Number(generatedAt) || Date.now());
    }
  }

  /** Handles of people whom one of them answered in the last days. */
  function metBy(agents: Agent[]): Set<string> {
    const oldest = Date.now() - AUTHOR_REST_MS;
    const met = agents.flatMap((agent) => {
      const { interactedUsersAt = {} } = readState(store, modules, agent) as XState;
      return Object.entries(interactedUsersAt).filter(([, at]) => Date.parse(at) > oldest);
    });
    return new Set(met.map(([handle]) => normHandle(handle)));
  }

  return {
    settings(agent: Agent): Pick<CommonConfig, 'accountReplyLimit' | 'accountReplyBlocked'> {
      const account = normHandle(agent.twitterHandle);
      const known = inOneGo(() => {
        const agents = onAccount(account);
        noteDrafts(account, agents);
        return metBy(agents);
      });
      return {
        accountReplyLimit: account
          ? Math.min(
              MOST_REPLIES,
              ...onAccount(account).map(({ replyLimitPerDay }) => replyLimitPerDay || MOST_REPLIES),
            )
          : MOST_REPLIES,
        accountReplyBlocked(post) {
          // Those that write about commits answer people as well, on their own limits.
          if (!answers(agent) && agent.platform !== 'github-twitter') return false;
          const author = normHandle(post.author);
          return known().has(author) || outreach.getStore().isTaken(account, String(post.id), author);
        },
      };
    },
  };
}

/** All posts of a page are judged in one go: what the first look has read serves the others, and nobody later. */
function inOneGo<Value>(read: () => Value): () => Value {
  let kept: { value: Value } | undefined;
  return () => {
    if (!kept) {
      kept = { value: read() };
      queueMicrotask(() => {
        kept = undefined;
      });
    }
    return kept.value;
  };
}

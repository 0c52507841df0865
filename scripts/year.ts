// The data folder of somebody who has worked with 30 agents for a year, for benchmarks.

import { openActivityStore } from '../src/engine/activity/activity.ts';
import type { Agent, AgentState, PlatformKey, StateLogEntry } from '../src/shared/shared.ts';
import { createStore, writeJson } from '../src/store/store.ts';

const AGENTS = 30;
const ACTIONS_A_DAY = 10;
const DAY = 24 * 3_600_000;
const KINDS: PlatformKey[] = [
  'twitter-reply',
  'reddit-reply',
  'threads-reply',
  'instagram',
  'linkedin-comment',
];

/** Every tenth agent has not run since the version that kept all log entries in the agent's state. */
const isOld = (place: number) => place % 10 === 0;

export function liveForAYear(userDataDir: string): void {
  const secrets = { available: false, seal: String, open: String };
  const store = createStore({ userDataDir, secrets });
  const agents = Array.from({ length: AGENTS }, (_, place): Agent => {
    const platform = KINDS[place % KINDS.length];
    return {
      id: `agent-${place}`,
      platform,
      personaName: `Agent ${place}`,
      personaBio: 'Makes a bookkeeping tool for people who hate bookkeeping.',
      onboardingComplete: true,
      keywords: ['invoices', 'late clients'],
      subreddits: ['freelance'],
      schedulerOn: false,
    };
  });
  store.saveAgents(agents);
  for (const [place, { id, platform }] of agents.entries()) {
    const entries = Array.from({ length: isOld(place) ? 365 * ACTIONS_A_DAY : 150 }, (_, index) =>
      entryOf(index),
    );
    const answered = Object.fromEntries(entries.slice(0, 300).map(({ author, at }) => [`id-${author}`, at]));
    const state = {
      date: '2026-01-01',
      log: entries,
      repliedPostIds: answered,
      interactedUsersAt: answered,
      ownedPosts: [],
    } as unknown as AgentState;
    writeJson(store.getStateFile(id, platform), state);
  }
  const activity = openActivityStore(userDataDir);
  activity.recordMany(
    agents.flatMap(({ id, platform }) =>
      Array.from({ length: 1000 }, (_, index) => ({
        agentId: id,
        agentName: id,
        platform,
        channel: 'x',
        method: 'public' as const,
        type: 'reply',
        recipient: `person${index}`,
        content: entryOf(index).reply,
        status: 'posted' as const,
        ts: Date.now() - (index * DAY) / 3,
      })),
    ),
  );
  activity.close();
}

function entryOf(index: number): StateLogEntry & { author: string; reply: string } {
  const author = `person${index}`;
  const said =
    'A client paid my invoice after ninety-four days, and I have framed the bank statement. '.repeat(4);
  return {
    type: 'reply',
    at: new Date(Date.now() - (index * DAY) / ACTIONS_A_DAY).toISOString(),
    author,
    reply:
      'Ask for the day of their payment run next time; it is the only date that means something to them.',
    repliedToUrl: `https://example.com/posts/${index}`,
    targetText: said,
    thread: [{ role: 'parent', author, text: said }],
  };
}

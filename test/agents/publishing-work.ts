// What an agent in a test needs to publish texts: the record of what its account has sent, and the
// application's real gate. Only the test decides what stops a text.

import { dailyCapFor } from '../../src/engine/daily-cap.ts';
import type { AgentModule, Work } from '../../src/engine/engine.ts';
import { confirmedAccountOf, createGate, type GateOptions } from '../../src/engine/publishing/publishing.ts';
import type { AccountBook } from '../../src/outreach/outreach.ts';
import { type Agent, accountOf } from '../../src/shared/shared.ts';
import type { Store } from '../../src/store/store.ts';
import { firstReader } from '../doubles/first-reader.ts';

/** The arrival of the last two texts of the account was not confirmed. Another agent sent them. */
export function recordTwoUnconfirmed(book: AccountBook, account: { site: string; account: string }): void {
  for (const target of ['lost-1', 'lost-2']) {
    const claim = { ...account, agentId: 'other', draftId: target, kind: 'reply', target } as const;
    book.settle(book.recordSending(claim, 'Ask.') ?? 0, 'unknown');
  }
}

export function publishingWork(
  agent: Agent,
  { module, book, stateFile }: { module: unknown; book: AccountBook; stateFile: string },
  options: GateOptions = {},
): Pick<
  Work,
  'platform' | 'ownAccount' | 'confirmedAccount' | 'book' | 'gate' | 'readFirst' | 'mayTell' | 'findBans'
> {
  const store = {
    loadAgents: () => [agent],
    getStateFile: () => stateFile,
    loadScheduledRuns: () => ({}),
  } as unknown as Store;
  const modules = { [agent.platform]: module as AgentModule };
  const never = () => false;
  const openGate = createGate(
    { store },
    {
      book,
      isPaused: never,
      isSignedOut: never,
      isStopRequested: never,
      openTexts: { has: never },
      dailyCapFor: (...asked) => dailyCapFor({ store, modules, book, plannedToday: () => 0 }, ...asked),
    },
  );
  return {
    platform: agent.platform,
    ownAccount: accountOf(agent),
    confirmedAccount: confirmedAccountOf(agent),
    book,
    gate: openGate(agent, options),
    readFirst: (text) => firstReader.read(text, { own: [], config: {} }),
    mayTell: (changes) => firstReader.mayTell(changes, {}),
    findBans: (rules) => firstReader.findBans(rules, {}),
  };
}

// Reservations: while a draft waits for review, no other agent of the account may answer the same post or
// person.

import type { AccountBook, Claim } from '../../outreach/outreach.ts';
import type { Agent } from '../../shared/shared.ts';
import type { AgentModule } from '../contract/module.ts';
import type { NewDraft } from '../contract/work.ts';
import { accountFor } from './publisher.ts';

type Answering = Pick<AgentModule, 'publishers' | 'settings'>;

/** What the draft answers, as an entry for the account's book; undefined when it answers nobody. */
export function claimOfDraft(
  module: Answering | undefined,
  agent: Agent,
  { id: draftId, type, context }: Pick<NewDraft, 'id' | 'type' | 'context'>,
): Claim | undefined {
  const publisher = type === 'post' ? undefined : module?.publishers?.reply;
  if (!module || !publisher?.answers) return undefined;
  return {
    site: publisher.site,
    account: accountFor(publisher, agent),
    agentId: agent.id,
    draftId,
    kind: 'reply',
    ...publisher.answers(context, module.settings(agent, {}).config),
  };
}

/**
 * False when the account has already answered the post or its author, or when another draft has reserved
 * them.
 */
export function claimTarget(
  book: AccountBook,
  module: Answering | undefined,
  agent: Agent,
  draft: NewDraft,
): boolean {
  const claim = claimOfDraft(module, agent, draft);
  return !claim || book.take(claim);
}

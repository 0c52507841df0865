// What a draft answers is its own while it waits for the user, over all agents of the account.

import type { AccountBook } from '../../outreach/outreach.ts';
import type { Agent } from '../../shared/shared.ts';
import type { AgentModule } from '../module.ts';
import type { NewDraft } from '../work.ts';
import { accountFor } from './outlet.ts';

/** False when the account answers the post or its author already, or another draft is going to. */
export function claimTarget(
  book: AccountBook,
  module: Pick<AgentModule, 'outlets' | 'settings'> | undefined,
  agent: Agent,
  { id: draftId, type, context }: NewDraft,
): boolean {
  const outlet = type === 'post' ? undefined : module?.outlets?.reply;
  if (!module || !outlet?.answers) return true;
  return book.take({
    site: outlet.site,
    account: accountFor(outlet, agent),
    agentId: agent.id,
    draftId,
    kind: 'reply',
    ...outlet.answers(context, module.settings(agent, {}).config),
  });
}

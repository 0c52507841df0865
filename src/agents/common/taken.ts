// Whom and what an agent leaves alone because somebody of its account answers there already.

import type { Outlet, Work } from '../../engine/engine.ts';
import type { DraftContext } from '../../shared/shared.ts';

/**
 * `account` is who is logged in; empty where nobody can tell, which stands for every account of the site. What the draft
 * itself holds does not count.
 */
export function isTaken<Config>(
  { book, agentId, config }: Pick<Work<Config>, 'book' | 'agentId' | 'config'>,
  { site, answers }: Pick<Outlet<Config, never>, 'site' | 'answers'>,
  context: DraftContext,
  account: string,
  draftId = '',
): boolean {
  const asked = {
    site,
    account,
    agentId,
    draftId,
    kind: 'reply' as const,
    ...answers?.(context, config),
  };
  return book.holderOf(asked) !== undefined;
}

// Tells whether something else of the same account already answers a post or a person.

import type { Publisher, Work } from '../../engine/engine.ts';
import type { DraftContext } from '../../shared/shared.ts';

/**
 * `account` is the logged-in one. If it is unknown, it is empty and matches every account of the site. The
 * draft's own reservation of the post does not count.
 */
export function isTaken<Config>(
  { book, agentId, config }: Pick<Work<Config>, 'book' | 'agentId' | 'config'>,
  { site, answers }: Pick<Publisher<Config, never>, 'site' | 'answers'>,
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

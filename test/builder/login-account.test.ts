/*
 * Confirms an account for one of five stored agents through the confirm-account handler, then
 * reads them back from the store to see who else received it. The agents differ from the
 * confirming one in platform, in handle or in an account that was confirmed before.
 */
import { expect, test } from 'vitest';
import { builderFor } from './setup.ts';

test('an account that the user confirms is known to all agents that write under the same name there', () => {
  const account = { name: 'Ada Lovelace', id: 'ada-l' };
  const asking = { linkedinHandle: 'Ada', idleReason: 'Is it you?', wayOut: { writeAs: account } };
  const chosen = { confirmedAccount: { name: 'Ada King', id: 'king', own: 'Ada' } };
  const { handlers, store } = builderFor([
    { ...asking, id: 'comments', platform: 'linkedin-comment' },
    { ...asking, id: 'posts', platform: 'linkedin-post' },
    { ...asking, id: 'chosen', platform: 'linkedin-post', ...chosen },
    { ...asking, id: 'bo', platform: 'linkedin-post', linkedinHandle: 'Bo' },
    { ...asking, id: 'elsewhere', platform: 'facebook', facebookHandle: 'Ada' },
  ]);
  handlers['confirm-account']?.({ agentId: 'comments', account }, { via: 'app' });
  const agents = store
    .loadAgents()
    .map(({ confirmedAccount, idleReason }) => [confirmedAccount?.id, idleReason]);
  // The first two share the handle Ada on LinkedIn, so both get ada-l and lose their idle reason.
  // The third keeps king, which it had already; Bo has another handle and the last agent another
  // platform.
  expect(agents).toEqual([
    ['ada-l', undefined],
    ['ada-l', undefined],
    ['king', 'Is it you?'],
    [undefined, 'Is it you?'],
    [undefined, 'Is it you?'],
  ]);
});

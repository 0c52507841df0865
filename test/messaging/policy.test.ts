/*
 * Checks two decisions made about a stored draft, each with a table of cases: whether it may still
 * go out when its turn comes, and whether it belongs to the agent's current Instagram account.
 */
import { expect, test } from 'vitest';
import { queuedDraftDecision } from '../../src/messaging/policy.ts';
import { instagramDraftAccountMatches } from '../../src/outreach/outreach.ts';

const message = { platform: 'twitter-dm', handle: 'mila', status: 'approved' as const };
const xSuppression = [{ handle: 'Mila' }];
const linkedinSuppression = [{ slug: 'zoë-m' }];

// Names match regardless of case and a leading @, and a draft without a platform counts as one for
// X. The Reddit draft passes, because the X list does not apply to it. For LinkedIn, 'zo%C3%AB-m'
// is decoded to 'zoë-m' first. A pending draft is stopped only if approval is required.
test.each([
  [null, { requireApproval: true }, 'Draft not found'],
  [message, { requireApproval: true, xSuppression }, 'On your X do-not-contact list'],
  [{ ...message, platform: undefined, handle: '@MILA' }, { xSuppression }, 'On your X do-not-contact list'],
  [{ ...message, platform: 'reddit-dm' }, { xSuppression }, undefined],
  [
    { ...message, platform: 'linkedin-outreach', handle: 'zo%C3%AB-m' },
    { linkedinSuppression },
    'On your LinkedIn do-not-contact list',
  ],
  [{ ...message, status: 'pending_review' as const }, {}, undefined],
  [
    { ...message, status: 'pending_review' as const },
    { requireApproval: true },
    'Draft changed after approval. Review and approve it again.',
  ],
  [{ ...message, status: 'skipped' as const }, {}, 'Draft is already skipped'],
])('a draft when its turn comes: %o with %o', (asked, options, reason) => {
  expect(queuedDraftDecision(asked, options)).toEqual(
    reason ? { allowed: false, reason } : { allowed: true },
  );
});

test.each([
  ['instagram-dm', '@Ada.Makes', 'ada.makes', true],
  ['instagram-dm', '@Ada.Makes', null, false],
  ['instagram-dm', 'not a handle', 'not a handle', false],
  ['twitter-dm', undefined, null, true],
] as const)(
  'a %s agent with the account %s and a draft for %s',
  (platform, instagramHandle, account_key, matches) => {
    expect(instagramDraftAccountMatches({ platform, instagramHandle }, { account_key })).toBe(matches);
  },
);

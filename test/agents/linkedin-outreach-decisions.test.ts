/*
 * Checks the decisions of the LinkedIn outreach agent that need no browser: how well a person
 * fits, which posts to open, which searches to make, and whether a message may go out now. Most
 * tests pass a small input straight to one function, often an answer of the model with typical
 * mistakes in it. Settings are built on a fresh test store, and the limits on a temporary outreach
 * store, where sent invitations add up during the test.
 */
import { expect, test } from 'vitest';
import { parseSupervisorSelection } from '../../src/agents/linkedin-outreach/discussions.ts';
import { enforceIcpFit } from '../../src/agents/linkedin-outreach/fit.ts';
import { isOwn, leadsFrom } from '../../src/agents/linkedin-outreach/leads.ts';
import { createMessenger } from '../../src/agents/linkedin-outreach/messenger.ts';
import { peopleSources, titlesIn } from '../../src/agents/linkedin-outreach/people-searches.ts';
import { settings } from '../../src/agents/linkedin-outreach/settings.ts';
import type { RunOptions } from '../../src/engine/engine.ts';
import type { StoredMessage } from '../../src/outreach/outreach.ts';
import type { MessageActionType } from '../../src/shared/shared.ts';
import { temporaryOutreach } from '../outreach/temporary.ts';
import { testHost } from '../shell/host.ts';
import { finder } from './linkedin-outreach-setup.ts';

// Scores may be text, are cut to 100 at most, and count as 0 if they are no number. Missing
// evidence limits the score to 49 and a matched disqualifier to 39, which wins if both apply: 80
// becomes 39. The sentence about missing evidence is put in front only if the reasoning does not
// mention required evidence itself. The words at the end are ways of saying that no disqualifier
// matched, so they must leave the 80 alone.
test.each<[object, number, string]>([
  [{ score: '72', reasoning: 'Fits.' }, 72, 'Fits.'],
  [{ score: 140, reasoning: '' }, 100, ''],
  [{ score: 'high' }, 0, ''],
  [
    { score: 80, requiredEvidence: false, reasoning: 'No evidence of a role.' },
    49,
    'Missing required ICP evidence. No evidence of a role.',
  ],
  [
    { score: 80, requiredEvidence: false, reasoning: 'Lacks required evidence.' },
    49,
    'Lacks required evidence.',
  ],
  [
    { score: 80, disqualifierMatched: 'recruiter', requiredEvidence: false, reasoning: 'Required evidence?' },
    39,
    'Required evidence?',
  ],
  [{ score: 80, disqualifierMatched: true, reasoning: '' }, 39, ''],
  ...['', ' ', 'none', 'None.', 'false', 'N/A', 'null', 'No'].map(
    (nothing) => [{ score: 80, disqualifierMatched: nothing }, 80, ''] as [object, number, string],
  ),
])('the judgement %o gives the score %i', (answer, score, reasoning) => {
  expect(enforceIcpFit(answer as Record<string, unknown>)).toMatchObject({ score, reasoning });
});

// With three posts, only 0, 1 and 2 are valid. From `[5, 1, 1, "x"]` the 5 is out of range, the
// second 1 is a repetition and `"x"` is no number, which leaves 1. The order of the model is kept,
// text around the JSON is ignored, and a post that is also listed as political is dropped.
test.each<[string, number[]]>([
  ['{"indices": [5, 1, 1, "x"], "reasoning": "Pain."}', [1]],
  ['Well: {"indices": [2, 0, 1, 2]}', [2, 0, 1]],
  ['{"political": [2], "indices": [2, 0]}', [0]],
  ['{}', []],
  ['I would open the first one.', []],
])('of three posts, the answer %s opens %j', (answer, indices) => {
  // An answer without usable JSON opens nothing and does not throw.
  expect(parseSupervisorSelection(answer, 3).indices).toEqual(indices);
});

test('job titles are short, and listed only once', () => {
  // Spreading the text gives ten titles of one letter each. Together with `founder` that is more
  // than the eight that are kept, so `h`, `i` and `j` fall away. The title of 41 letters and the
  // empty one do not use up a place.
  const titles = ['Founder', ' founder ', 'x'.repeat(41), '', ...'abcdefghij'];
  expect(titlesIn(JSON.stringify({ titles }))).toEqual(['founder', ...'abcdefg']);
  expect(titlesIn('none')).toEqual([]);
});

test('searches that the user pasted replace those for job titles, and keep their filters', () => {
  const { config } = settings(testHost().store, finder);
  const pasted = 'https://www.linkedin.com/search/results/people/?keywords=cfo&geoUrn=%5B1%5D';
  // The first two are the same search once the page number is removed, and the third is not a
  // LinkedIn address. One source remains.
  const own = [`${pasted}&page=3`, pasted, 'https://example.com/'];
  expect(peopleSources({ ...config, peopleSearchUrls: own }, ['founder'])).toEqual([
    { base: `${pasted}&origin=FACETED_SEARCH`, label: '' },
  ]);
  // Without pasted searches, each different title gets its own source. ` founder` differs from
  // `founder` only by a space and adds none.
  expect(peopleSources(config, ['founder', ' founder', 'studio owner'])).toEqual([
    {
      base: 'https://www.linkedin.com/search/results/people/?keywords=founder&origin=FACETED_SEARCH&network=%5B%22S%22%2C%22O%22%5D&profileLanguage=%5B%22en%22%5D',
      label: 'founder',
    },
    { base: expect.stringContaining('keywords=studio+owner'), label: 'studio owner' },
  ]);
});

// An override that names a post, a people search or the topics narrows the run to that one source
// and marks it as explicit. `prospectsOverride` changes only how many people are wanted, here from
// 2 to 7.
test.each<[RunOptions, object]>([
  [{}, { discoverySources: ['topics', 'people', 'connections'], prospectsPerCycle: 2 }],
  [{ prospectsOverride: 7 }, { prospectsOverride: 7, prospectsPerCycle: 7 }],
  [{ linkedinPostOverride: 'p' }, { discoverySources: ['posts'], postUrls: ['p'], explicitSourceRun: true }],
  [
    { linkedinPeopleUrlOverride: 'u' },
    { discoverySources: ['people'], peopleSearchUrls: ['u'], explicitSourceRun: true },
  ],
  [{ linkedinTopicOverride: true }, { discoverySources: ['topics'], explicitSourceRun: true }],
])('a run with %o searches there', (options, config) => {
  expect(settings(testHost().store, finder, options).config).toMatchObject(config);
});

// The account may be given as full name, profile address or key, in any case. A first name alone
// is too vague, and an empty setting must match nobody, or strangers would count as the user.
test.each([
  ['Ada Lovelace', true],
  ['https://www.linkedin.com/in/Ada-L/', true],
  ['ada-l', true],
  ['', false],
  ['Ada', false],
])('the account "%s" is Ada Lovelace: %s', (own, is) => {
  expect(isOwn({ key: 'ada-l', name: 'Ada Lovelace' }, own)).toBe(is);
});

test('the limits of the account apply, and messages continue when only invitations are limited', () => {
  const outreach = temporaryOutreach();
  const messenger = createMessenger({ outreach });
  // The message is read back from the store because `insertDraft` returns only its id. The action
  // type also serves as handle, which keeps the two people apart.
  const draft = (actionType: MessageActionType): StoredMessage => {
    const id = outreach.insertDraft({
      agentId: 'finder',
      handle: actionType,
      platform: 'linkedin-outreach',
      draft: 'Hello.',
      actionType,
    });
    return outreach.getMessage(id) as StoredMessage;
  };
  const [invitation, message] = [draft('connection_request'), draft('direct_message')];
  // Asks for both kinds of message at once, first the invitation and then the direct message. An
  // empty text means that no limit applies.
  const limits = (total = 0, invitations = 0) =>
    [invitation, message].map((one) => messenger.limit?.(finder, one, { total, invitations })?.reason ?? '');
  expect(limits()).toEqual(['', '']);
  // The batch limit of 5 holds back the invitation, while the direct message passes although the
  // total is 5 as well.
  expect(limits(5, 5)).toEqual(['Tarvo batch limit reached (5 per batch)', '']);
  // The messenger counts what it is told here. Before these calls an invitation was allowed with
  // the same empty batch, so the refusal below comes from the noted ones.
  for (let day = 0; day < 8; day++) messenger.note?.(finder, invitation, 'sent');
  messenger.note?.(finder, invitation, 'skipped');
  expect(messenger.limit?.(finder, invitation, { total: 0, invitations: 0 })).toMatchObject({
    onlyInvitations: true,
    reason: expect.stringContaining('while it warms up'),
  });
  expect(limits()[1]).toBe('');
  // A pause concerns the whole account, so it also stops direct messages, which the limit on
  // invitations had left alone.
  outreach.linkedinSafety.pause('challenge', 'LinkedIn safety stop: unusual activity');
  expect(limits()[1]).toContain('unusual activity');
});

test('ids in links keep their upper and lower case, and people are recognised without them', () => {
  const person = { name: 'Mila', headline: '', hook: '' };
  const profileUrl = 'https://www.linkedin.com/in/ACoAAB1x?miniProfileUrn=x';
  // The key is in lower case for comparing people, while the address keeps `ACoAAB1x`, because
  // such ids depend on case. The query is removed from both.
  expect(leadsFrom([{ ...person, profileUrl }], { sourceType: 'search', sourceUrl: null })).toMatchObject([
    { key: 'acoaab1x', profileUrl: 'https://www.linkedin.com/in/ACoAAB1x/' },
  ]);
});

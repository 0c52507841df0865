/*
 * Checks the words that a run report turns into, without starting an engine. The first table
 * covers the note on a run that has ended, the second the idle reason on the agent's card, and the
 * last test what the card keeps from one run to the next.
 */
import { expect, test } from 'vitest';
import {
  type CardReasons,
  emptyReport,
  type RunReport,
  reasonsAfter,
  reasonsOf,
  wordsFor,
} from '../../src/engine/run-report.ts';

const ended = { killed: false, stopped: false };
const read = (scraped: number, filtered = 0) => ({ found: { scraped, filtered } });

test.each<[Partial<RunReport>, Partial<typeof ended>, string | undefined]>([
  [{ drafts: 1 }, {}, 'The agent wrote 1 draft for you to review.'],
  [{ blockReason: 'Cooldown: 20s remaining' }, {}, 'Cooldown: 20s remaining'],
  [{ loggedOut: true }, {}, 'Nobody was logged in on the site.'],
  [{ failure: { error: 0, message: 'No keywords' } }, {}, 'No keywords'],
  [{ failure: { error: 0, message: 'Target closed' } }, { stopped: true }, 'The run was stopped.'],
])('a run that ended with %o says so', (report, end, note) => {
  // If a run has both a failure and a stop, as in the last row, the stop decides the note.
  expect(wordsFor({ ...emptyReport('twitter-reply'), ...report }, { ...ended, ...end })?.note).toBe(note);
});

test.each<[Partial<RunReport>, string | undefined]>([
  // Only a model that has judged what was read can say that nothing fits.
  [{ ...read(9, 2), answers: 1 }, 'Nothing new that fits'],
  [{ ...read(9, 2) }, 'known already'],
  [{ ...read(9, 2), answers: 1, modelFailure: new Error('Overloaded') }, 'gave no answer: Overloaded'],
  [{ ...read(0), answers: 1 }, 'showed nothing'],
  [{ answers: 1 }, 'nothing that can be sent this time'],
  [{}, 'without a result'],
  [{ ...read(9), blockReason: '10 drafts wait.' }, '10 drafts wait.'],
  [{ blockReason: '10 drafts wait.', replies: 1 }, undefined],
  [{ loggedOut: true }, undefined],
])('the card of an agent whose run ended with %o says "%s"', (some, idle) => {
  const { idleReason } = reasonsOf({ ...emptyReport('twitter-reply'), ...some }, ended);
  // An undefined idle passes through && as it is, so those rows demand that there is no reason at
  // all.
  expect(idleReason).toEqual(idle && expect.stringContaining(idle));
});

test('only a model whose texts are unusable in one run after the other needs the user, until it writes again', () => {
  let card: CardReasons = {};
  const after = (some: Partial<RunReport>) => {
    const report = { ...emptyReport('twitter-post'), answers: 1, ...some };
    card = reasonsAfter(card, report, reasonsOf(report, ended));
    return card.wayOut === 'model';
  };
  // Two useless runs in a row set the way out, so the second entry gives true. A post clears it
  // and the count starts anew: the lone useless run between the two posts gives false, and of the
  // last two only the second gives true.
  const runs = [{}, {}, {}, { posts: 1 }, {}, { posts: 1 }, {}, {}];
  expect(runs.map(after)).toEqual([false, true, true, false, false, false, false, true]);
});

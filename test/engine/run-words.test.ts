import { expect, test } from 'vitest';
import { emptyReport, type RunReport, reasonsOf, wordsFor } from '../../src/engine/run-report.ts';

const ended = { killed: false, stopped: false };

test.each<[Partial<RunReport>, Partial<typeof ended>, string | undefined]>([
  [{}, {}, undefined],
  [{ drafts: 1 }, {}, 'The agent wrote 1 draft for you to review.'],
  [{ blockReason: 'Cooldown: 20s remaining' }, {}, 'Cooldown: 20s remaining'],
  [{ loggedOut: true }, {}, 'Nobody was logged in on the site.'],
  [{ failure: { error: 0, message: 'No keywords' } }, {}, 'No keywords'],
  [{ failure: { error: 0, message: 'Target closed' } }, { stopped: true }, 'The run was stopped.'],
])('a run that ended with %o says so', (report, end, note) => {
  expect(wordsFor({ ...emptyReport(), ...report }, { ...ended, ...end })?.note).toBe(note);
});

test.each<[Partial<RunReport>, ReturnType<typeof reasonsOf>]>([
  [{}, { idleReason: expect.stringMatching(/^Nothing new that fits/) }],
  [{ blockReason: '10 drafts wait.' }, { idleReason: '10 drafts wait.' }],
  [{ blockReason: '10 drafts wait.', replies: 1 }, {}],
  [{ loggedOut: true }, {}],
  [{ failure: { error: 0, message: 'No keywords' } }, { breakReason: 'No keywords' }],
])('the card of an agent whose run ended with %o says %o', (some, told) => {
  expect(reasonsOf({ ...emptyReport(), ...some }, ended)).toEqual(told);
});

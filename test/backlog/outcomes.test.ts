import { expect, test } from 'vitest';
import type { Failure } from '../../src/backlog/outbox.ts';
import { afterFailure } from '../../src/backlog/outcomes.ts';
import { MINUTE, type ScheduledItem } from '../../src/shared/shared.ts';

const now = 1_800_000_000_000;
const item: ScheduledItem = {
  id: '1',
  type: 'post',
  content: 'Hello.',
  context: {},
  scheduledAt: now - MINUTE,
};
const settle = (failure: Partial<Failure>, more: Partial<ScheduledItem> = {}) =>
  afterFailure({ ...item, ...more }, { ok: false, error: 'Why.', ...failure }, { label: 'it', now }).item;

test.each<[string, Partial<Failure>, Partial<ScheduledItem>?]>([
  ['nobody is logged in', { reason: 'login_required' }],
  ['the account has answered this person', { reason: 'already-answered' }],
  ['the user stopped the agent', { reason: 'withheld' }],
  ['it may be out', { mayBeOut: true }],
  ['this was the third attempt', {}, { _attempts: 2 }],
])('an item is given up when %s', (_why, ...failure) => {
  expect(settle(...failure)).toMatchObject({
    status: 'failed',
    error: 'Why.',
    scheduledAt: item.scheduledAt,
  });
});

test.each<[string, Partial<Failure>, Partial<ScheduledItem>]>([
  ['until the day’s limit begins anew', { reason: 'daily_limit', count: 6 }, item],
  [
    'until tomorrow when its account may do no more',
    { reason: 'daily_limit' },
    { scheduledAt: item.scheduledAt + 24 * 60 * MINUTE },
  ],
  ['half an hour for a site that wants less', { reason: 'rate-limited' }, { scheduledAt: now + 30 * MINUTE }],
  ['five minutes after any other failure', {}, { scheduledAt: now + 5 * MINUTE, _attempts: 1 }],
])('an item waits %s', (_how, failure, wanted) => {
  const settled = settle(failure);
  expect(settled).toMatchObject(wanted);
  expect(settled).not.toHaveProperty('status');
});

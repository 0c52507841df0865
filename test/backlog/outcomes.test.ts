/*
 * Checks what afterFailure makes of a failed send: an item that is given up, or one that waits for
 * a new time. Both tables go through settle, which lays the row's overrides over one shared item
 * and failure. The clock is a fixed number passed in, so expected times are exact.
 */
import { expect, test } from 'vitest';
import type { Failure } from '../../src/backlog/outbox.ts';
import { afterFailure } from '../../src/backlog/outcomes.ts';
import { MINUTE, type ScheduledItem } from '../../src/shared/shared.ts';

const now = 1_800_000_000_000;
/**
 * Due a minute before now, so a wait counted from the planned time differs from one counted from
 * the present.
 */
const item: ScheduledItem = {
  id: '1',
  type: 'post',
  content: 'Hello.',
  context: {},
  scheduledAt: now - MINUTE,
};
const settle = (failure: Partial<Failure>, more: Partial<ScheduledItem> = {}) =>
  afterFailure({ ...item, ...more }, { ok: false, error: 'Why.', ...failure }, { label: 'it', now }).item;

// In the last row two attempts are already counted, so this failure makes the third.
test.each<[string, Partial<Failure>, Partial<ScheduledItem>?]>([
  ['nobody is logged in', { reason: 'login_required' }],
  ['the account has already answered this person', { reason: 'already-answered' }],
  ['the user stopped the agent', { reason: 'withheld' }],
  ['it may already be published', { mayBeOut: true }],
  ['this was the third attempt', {}, { _attempts: 2 }],
])('an item is given up when %s', (_why, ...failure) => {
  expect(settle(...failure)).toMatchObject({
    status: 'failed',
    error: 'Why.',
    scheduledAt: item.scheduledAt,
  });
});

test.each<[string, Partial<Failure>, Partial<ScheduledItem>]>([
  ["until the agent's daily limit allows it", { reason: 'daily_limit', count: 6 }, item],
  [
    "until the same time tomorrow if the site's daily limit is reached",
    { reason: 'daily_limit' },
    { scheduledAt: item.scheduledAt + 24 * 60 * MINUTE },
  ],
  ['half an hour after a limit of the site', { reason: 'rate-limited' }, { scheduledAt: now + 30 * MINUTE }],
  ['five minutes after any other failure', {}, { scheduledAt: now + 5 * MINUTE, _attempts: 1 }],
])('an item waits %s', (_how, failure, wanted) => {
  const settled = settle(failure);
  expect(settled).toMatchObject(wanted);
  expect(settled).not.toHaveProperty('status');
});

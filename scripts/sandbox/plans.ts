// What is planned when the sandbox opens: posts and runs of the days around today.

import type { ScheduledItem, ScheduledRun } from '../../src/shared/shared.ts';
import type { Store } from '../../src/store/store.ts';

/** In local time, some days from today. */
function at(days: number, hour: number, minute = 0): number {
  const today = new Date();
  return new Date(today.getFullYear(), today.getMonth(), today.getDate() + days, hour, minute).getTime();
}

function post(
  id: string,
  scheduledAt: number,
  content: string,
  more: Partial<ScheduledItem> = {},
): ScheduledItem {
  return { id, type: 'post', content, scheduledAt, context: { topic: 'late clients' }, ...more };
}

function run(id: string, runAt: number, more: Partial<ScheduledRun> = {}): ScheduledRun {
  return { id, runAt, createdAt: Date.now(), status: 'scheduled', note: '', ...more };
}

const COLORS: Record<string, string> = {
  'agent-maya': '#34d399',
  'agent-startups': '#60a5fa',
  'agent-x-post': '#c084fc',
  'agent-x-reply': '#fbbf24',
  'agent-threads-post': '#f87171',
};

export function addPlans(store: Store): void {
  store.saveAgents(store.loadAgents().map((agent) => ({ ...agent, calendarColor: COLORS[agent.id] })));
  store.saveScheduledBacklog({
    ...store.loadScheduledBacklog(),
    'agent-x-post': [
      post(
        'plan-x-1',
        at(1, 9, 25),
        'Put the day into the subject of your invoice. It is the only line they read.',
      ),
      post('plan-x-2', at(2, 14, 30), 'Nine reasons why an invoice is late, and none of them is money.'),
      post('plan-x-3', at(-1, 16), 'What a reminder costs you, and what it costs them.', {
        status: 'failed',
        reason: 'login_required',
        error: 'Not logged in to X. Log in inside Tarvo AI, then retry this item.',
      }),
    ],
    'agent-threads-post': [
      post('plan-threads', at(1, 17), 'A quiet week is a good week to write to old clients.'),
    ],
  });
  const window = {
    scheduleKind: 'temporary',
    seriesId: 'plan-window',
    frequencyMinutes: 60,
    seriesRevision: 1,
    seriesStartsAt: at(2, 18),
    seriesEndsAt: at(2, 20),
    seriesUpdatedAt: Date.now(),
    seriesEnabled: true,
  } satisfies Partial<ScheduledRun>;
  store.saveScheduledRuns({
    ...store.loadScheduledRuns(),
    'agent-x-reply': [
      run('plan-run', at(1, 11)),
      run('plan-nothing', at(-1, 10, 2), { status: 'no-action', completedAt: at(-1, 10, 4) }),
    ],
    'agent-startups': [18, 19, 20].map((hour) => run(`plan-${hour}`, at(2, hour), window)),
  });
}

import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import {
  type EventPayload,
  events,
  type Handlers,
  methodChannels,
  requests,
  subscriptionEvents,
  type Tarvo,
} from '../../src/shared/shared.ts';

const letters = (name: string) => name.replaceAll('-', '').toLowerCase();

test('no table overwrites a channel or a method of another one', async () => {
  const folder = new URL('../../src/shared/requests/', import.meta.url);
  const modules = await Promise.all(readdirSync(folder).map((file) => import(new URL(file, folder).href)));
  const tables = modules.flatMap((module) =>
    Object.entries(module).filter(([name]) => name.endsWith('Requests')),
  );
  const channels = tables.flatMap(([, table]) => Object.keys(table as object));
  expect(channels.sort()).toEqual(Object.keys(requests).sort());

  const methods = [...Object.values(requests), ...Object.values(events)].filter(
    ({ method }) => method !== null,
  );
  const callable = { ...methodChannels, ...subscriptionEvents };
  expect(Object.keys(callable)).toHaveLength(methods.length);
});

test('no method is named after a channel that it does not use', () => {
  const channels = new Map(Object.keys(requests).map((channel) => [letters(channel), channel]));
  const strays = Object.entries(methodChannels).filter(
    ([method, channel]) => (channels.get(letters(method)) ?? channel) !== channel,
  );
  expect(strays).toEqual([]);
});

test('pages subscribe with a method named after the event, unless the event defines another name', () => {
  expect(subscriptionEvents).toMatchObject({
    onInit: 'init',
    onSupabaseSyncStatus: 'supabase-sync-status',
    onCalendarUpdate: 'calendar-updated',
    onEmailOutreachUpdated: 'outreach-email-updated',
  });
  expect(subscriptionEvents).not.toHaveProperty('onCalendarUpdated');
  expect(Object.values(subscriptionEvents)).not.toContain('goal-met');
});

test('the answer for a missing service can be sent as JSON and is never a success', () => {
  for (const [channel, { neutral }] of Object.entries(requests)) {
    expect(JSON.parse(JSON.stringify(neutral)), channel).toEqual(neutral);
    expect(neutral, channel).not.toMatchObject({ ok: true });
  }
});

// The compiler checks the lines below. Each `@ts-expect-error` makes the type check fail if the wrong call
// below it is accepted.

test('the compiler rejects wrong payloads from pages, and wrong use of answers', async () => {
  const tarvo = new Proxy({}, { get: () => async () => ({ ok: false }) }) as Tarvo;

  await tarvo.runNow('agent-1');
  await tarvo.logout();
  await tarvo.getAutomationCatalog();
  await tarvo.setBrowserBounds(null);
  await tarvo.approveOutreach({ agentId: 'agent-1', messageIds: [4] });

  // @ts-expect-error: one record, not a list of arguments
  await tarvo.cancelScheduledItem('agent-1', 'item-1');
  // @ts-expect-error: the agent is missing
  await tarvo.cancelScheduledItem({ itemId: 'item-1' });
  // @ts-expect-error: ids of direct messages are numbers
  await tarvo.skipOutreachMessage({ agentId: 'agent-1', messageId: '4' });
  // @ts-expect-error: no such action
  await tarvo.mutateAutomationSchedule({ agentId: 'agent-1', scheduleId: 's', action: 'stop' });
  // @ts-expect-error: not for pages
  await tarvo.checkAgentLogin?.('agent-1');

  const answer = await tarvo.duplicateAgent('agent-1');
  // @ts-expect-error: a refusal has no agent
  answer.agentId;
  if (answer.ok) answer.agentId satisfies string;
  else answer.error satisfies string | undefined;

  tarvo.onEmailInboxStatus((status) => {
    // @ts-expect-error: null once the account is gone
    status.accountId;
  });
});

test('the compiler rejects answers of services that have the wrong shape', () => {
  const handlers: Handlers = {
    'delete-agent': async (agentId, { via }) => ({ ok: via === 'app' && agentId !== '' }),
    'duplicate-agent': () => ({ ok: false, error: 'Agent not found' }),
    // @ts-expect-error: the number that was cleared is missing
    'outreach-clear': () => ({ ok: true }),
    // @ts-expect-error: bare list, no `ok`
    'get-agents': () => ({ ok: true, agents: [] }),
  };
  // @ts-expect-error: no such channel
  handlers['delete-agents'];

  const hint: EventPayload<'calendar-updated'> = { agentsChanged: true };
  // @ts-expect-error: no such member
  hint.agentChanged;
  expect(Object.keys(handlers).every((channel) => channel in requests)).toBe(true);
});

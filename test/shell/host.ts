/*
 * Builds the surroundings that the shell tests share: an engine that does nothing and a host on a
 * temporary store. Tests spread `idleEngine` and replace single functions, and pass `host` to the
 * code they check. Whatever that code emits lands in `events`, which the test then compares.
 */
import { vi } from 'vitest';
import type { EventName } from '../../src/shared/shared.ts';
import type { Automation } from '../../src/shell/automation.ts';
import type { Host } from '../../src/store/store.ts';
import { temporaryStore } from '../store/temporary.ts';

/** The run engine of an application in which no agent is running. */
export const idleEngine: Automation = {
  loadAgentState: () => ({ date: '2026-01-01', log: [] }),
  // Reports each agent as off, whatever the store says, so a test that needs a running schedule
  // must replace this function.
  live: () => ({ schedulerOn: false, nextRunAt: null }),
  startAgentScheduler: () => ({ ok: true, nextRunAt: null }),
  stopAgentScheduler: () => {},
  startSchedulersAfterInit: () => () => {},
  tellRuns: () => {},
  queue: () => ({ running: false, queued: 0 }),
  releaseRuns: () => {},
  missedBySleep: () => {},
  holdForEditing: () => {},
};

/** A host with a temporary store. It records all events, log lines and usage data. */
export function testHost(options?: Parameters<typeof temporaryStore>[0]) {
  const { store, ...files } = temporaryStore(options);
  const events: [EventName, unknown][] = [];
  const host = {
    appVersion: '1.0.0',
    packaged: false,
    store,
    session: { currentUser: () => ({ name: 'Ada' }) },
    sendLog: vi.fn(),
    logCalendar: vi.fn(),
    emit: (event: EventName, payload: unknown) => void events.push([event, payload]),
    // Goes into the same array as `emit`, so the order between both kinds of event is kept.
    broadcastCalendarUpdate: (payload = {}) => void events.push(['calendar-updated', payload]),
    trackEvent: vi.fn(),
    hasNetwork: vi.fn(async () => true),
    chooseSavePath: vi.fn(async () => undefined),
    showAgentBrowser: vi.fn(),
  } as unknown as Host;
  return { host, store, events, ...files };
}

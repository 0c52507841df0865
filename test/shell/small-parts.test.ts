/*
 * Tests small services of the shell one by one: the settings file, timed jobs, the registry of
 * handlers with its payload checks, error logging, planning after a change of time zone, and
 * updates. Each test builds its own instance and passes in mocks for the surroundings, so what a
 * service does shows in the calls those mocks received. Fake timers are global to the process,
 * which is why the tests that use them switch back to real ones.
 */
import { writeFileSync } from 'node:fs';
import type { Page } from 'puppeteer-core';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { OpenChannel } from '../../src/shared/shared.ts';
import { type AutomationSchedule, MINUTE, tryOrLog } from '../../src/shared/shared.ts';
import { loadEnvFile } from '../../src/shell/env-file.ts';
import { createLog } from '../../src/shell/log.ts';
import { createRegistry } from '../../src/shell/registry.ts';
import { startTimedJobs } from '../../src/shell/timed-jobs.ts';
import { followTheUser } from '../../src/shell/travel.ts';
import { createUpdates } from '../../src/shell/updates.ts';
import { temporaryFolder } from '../store/temporary.ts';
import { testHost } from './host.ts';

test('the settings file overrides the environment, drops quotes, and skips invalid lines', () => {
  const file = `${temporaryFolder()}/.env`;
  // One file holds many cases: a byte order mark before the first name, both kinds of line ends, a
  // comment, a line without "=", one without a name, and one whose name has unusual characters.
  // Quotes go only as a pair around the whole value: 'it's' becomes it's, while "open keeps its
  // single quote.
  writeFileSync(
    file,
    '\uFEFFFIRST="a=b"\r\n# NOT=this\n\nnonsense\n=empty\n SECOND = \'it\'s\' \nTHIRD="open\nFOURTH=\n\0\xff=1',
  );
  const env = { FIRST: 'old', KEPT: 'yes' };
  // Skipped lines aren't an error, so no message comes back. FOURTH shows that an empty value is
  // still set.
  expect(loadEnvFile(file, env)).toBeUndefined();
  expect(env).toEqual({ FIRST: 'a=b', KEPT: 'yes', SECOND: "it's", THIRD: '"open', FOURTH: '' });
});

// The third column holds the bytes in front of the text. UTF-16 is marked with ff fe, and the
// UTF-8 row has no mark, so plain text must work without one.
test.each<[string, BufferEncoding, number[]]>([
  ['UTF-16', 'utf16le', [0xff, 0xfe]],
  ['UTF-8', 'utf8', []],
])('the settings file may contain "export", in %s', (_name, encoding, mark) => {
  const file = `${temporaryFolder()}/.env`;
  // The word "export" is dropped only if a space or tab follows it. "exported=2" just begins with
  // the same letters and keeps its full name.
  const text = Buffer.from('export NAME="Zoë"\n  export\tOTHER=1\nexported=2', encoding);
  writeFileSync(file, Buffer.concat([Buffer.from(mark), text]));
  const env = {};
  loadEnvFile(file, env);
  expect(env).toEqual({ NAME: 'Zoë', OTHER: '1', exported: '2' });
});

test('a settings file that cannot be read returns a message, and a missing one nothing', () => {
  const folder = temporaryFolder();
  expect(loadEnvFile(`${folder}/.env`, {})).toBeUndefined();
  // Reading a folder as if it were a file fails for another reason than a missing file, and that
  // reason has to reach the caller.
  expect(loadEnvFile(folder, {})).toContain('could not be read');
});

test('work that comes soon after a sign-in does so however late that is', async () => {
  vi.useFakeTimers({ now: new Date('2027-01-08T10:01') });
  onTestFinished(() => void vi.useRealTimers());
  const run = vi.fn();
  // The clock starts at 10:01, so the schedule itself would first fire at 10:20. The sign-in comes
  // at 10:06, and the single run by 10:08 can therefore only stem from firstAfter, counted from
  // the sign-in and not from the start.
  const jobs = startTimedJobs([{ name: 'threads', at: '*/20 * * * *', firstAfter: 2 * MINUTE, run }]);
  onTestFinished(jobs.stop);
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  expect(run).not.toHaveBeenCalled();
  jobs.signedIn();
  await vi.advanceTimersByTimeAsync(2 * MINUTE);
  expect(run).toHaveBeenCalledOnce();
});

test('without a service, programs get an error and pages a neutral answer', async () => {
  const registry = createRegistry();
  // The two ways in differ when nobody has registered: invoke rejects, while answer resolves to
  // something that suits the channel, such as an error record or an empty list.
  await expect(registry.invoke('stop-scheduler', 'x')).rejects.toThrow(
    "No IPC handler registered for 'stop-scheduler'",
  );
  expect(await registry.answer('open-url', 'x')).toEqual({ ok: false, error: 'Not available yet.' });
  expect(await registry.answer('get-agents', undefined)).toEqual([]);

  const handler = vi.fn(() => ({ ok: true }) as const);
  registry.register({ 'stop-scheduler': handler });
  await registry.answer('stop-scheduler', 'a');
  await registry.invoke('stop-scheduler', 'b');
  // The handler learns from its second argument which way a call came: answer passes "app" and
  // invoke passes "mcp-api".
  expect(handler.mock.calls).toEqual([
    ['a', { via: 'app' }],
    ['b', { via: 'mcp-api' }],
  ]);
  // A channel has one owner. Even the same function can't be registered for it a second time.
  expect(() => registry.register({ 'stop-scheduler': handler })).toThrow('Two services');
  // @ts-expect-error: it does not say what it needs
  await expect(registry.invoke('open-url', 'x')).rejects.toThrow();
});

test.each<[OpenChannel, unknown, string]>([
  ['delete-agent', { agentId: 'a' }, 'The payload must be a text that is not empty.'],
  ['delete-agent', undefined, 'The payload is missing.'],
  ['outreach-skip', { messageId: 4 }, '"agentId" is missing.'],
  ['outreach-skip', { agentId: 'a', messageId: '4' }, '"messageId" must be a number.'],
  [
    'reschedule-scheduled-item',
    { agentId: 'a', id: 'b', scheduledAt: 0 },
    '"scheduledAt" must be a number of at least 1.',
  ],
  ['save-post-drafts', { agentId: 'a', drafts: [{ content: 'x' }, {}] }, '"content" is missing.'],
  ['apply-agent-patch', { agentId: 'a', patch: [] }, '"patch" must be a record.'],
  ['run-now', { agentId: ' ' }, '"agentId" must be a text that is not empty.'],
])('%s with an incomplete payload reaches no service', async (channel, payload, error) => {
  const registry = createRegistry();
  const handler = vi.fn();
  // The payload is checked before the handler runs. The mock returns undefined, so a payload that
  // slipped through would also show as a wrong result.
  registry.register({ [channel]: handler });
  expect(await registry.invoke(channel, payload as never)).toEqual({ ok: false, error });
  expect(await registry.answer(channel, payload)).toEqual({ ok: false, error });
  // On this channel a bad payload rejects instead of resolving to an error record, so a caller of
  // invoke has to be ready for both.
  registry.register({ 'get-pending-backlog': handler });
  await expect(registry.invoke('get-pending-backlog', '')).rejects.toThrow(
    'must be a text that is not empty',
  );
  expect(handler).not.toHaveBeenCalled();
});

test('an error in a side task is logged once', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const fail = (reason: string) => () => {
    throw new Error(reason);
  };
  expect(tryOrLog('sums', () => 2)).toBe(2);
  // Three failures give two log lines, because the same message under the same name is printed
  // once. The caller gets undefined each time.
  for (const reason of ['full disk', 'full disk', 'no file']) {
    expect(tryOrLog('sums', fail(reason))).toBeUndefined();
  }
  expect(warn.mock.calls).toEqual([['[sums] full disk'], ['[sums] no file']]);
});

test('the log keeps the last 300 lines, and stores those of a running agent with its run', () => {
  const emit = vi.fn();
  const rows: unknown[] = [];
  const run = { runId: 'r1', agentId: 'a', agentName: '', platform: 'facebook', channel: 'facebook' };
  const log = createLog({
    emit,
    activeRun: (agentId) => (agentId === 'a' ? run : undefined),
    recordRunLog(row) {
      rows.push(row);
      // The row is noted before the throw. A store that fails must neither stop sendLog nor keep
      // the event from going out, as the last expectation shows.
      throw new Error('The database is broken');
    },
  });
  for (let line = 1; line <= 300; line++) log.sendLog({ level: 'info', msg: `line ${line}` });
  log.sendLog({ level: 'warn', msg: 'slow', agentId: 'a', ts: 5 });
  expect(log.history()).toHaveLength(300);
  expect(log.history()[0]?.msg).toBe('line 2');
  // Only the warning belongs to an agent with an active run, so it is the single row. The empty
  // agent name is replaced by "Agent".
  expect(rows).toEqual([{ ...run, agentName: 'Agent', level: 'warn', message: 'slow', ts: 5 }]);
  expect(emit).toHaveBeenLastCalledWith('log', {
    level: 'warn',
    msg: 'slow',
    agentId: 'a',
    runId: 'r1',
    ts: 5,
  });
});

test('the console gets the log without control characters', () => {
  const print = vi.spyOn(console, 'log').mockImplementation(() => {});
  onTestFinished(() => print.mockRestore());
  const log = createLog({ emit() {}, activeRun: () => undefined, recordRunLog() {}, toConsole: true });
  // Escape, bell and line break each become a space. Text from elsewhere thus can't steer the
  // terminal or pass for a log line of its own.
  log.sendLog({ level: 'info', msg: 'Picked: "\x1b]0;Trap\x07"\nerror: none' });
  expect(print.mock.calls).toEqual([['info: Picked: " ]0;Trap " error: none']]);
});

test('in another time zone, only agents with fixed hours are planned again', async () => {
  const { host, store, events } = testHost();
  const rule = { type: 'recurring' } as AutomationSchedule;
  const platform = 'reddit-reply';
  store.saveAgents([
    { id: 'rule', platform, automationSchedule: rule },
    { id: 'daily', platform, postFreqHrs: 24, dailyRunTime: '09:00' },
    { id: 'steady', platform, postFreqHrs: 4, dailyRunTime: '09:00' },
    { id: 'off', platform, automationSchedule: rule },
  ]);
  const startAgentScheduler = vi.fn();
  const live = (id: string) => ({ schedulerOn: id !== 'off', nextRunAt: null });
  // The first check reports no change of zone and the later ones do, so the first run must leave
  // every plan alone.
  const travelled = vi.fn(() => true).mockReturnValueOnce(false);
  const page = { evaluate: async () => 'Asia/Tokyo' } as unknown as Page;
  const { run } = followTheUser(host, { live, startAgentScheduler }, () => ({ page }), travelled);
  await run();
  expect(startAgentScheduler).not.toBeCalled();
  await run();
  expect(travelled).toHaveBeenLastCalledWith('Asia/Tokyo');
  // "rule" and "daily" depend on the time of day and get a new plan. "steady" runs every 4 hours,
  // so its daily time doesn't count, and the scheduler of "off" isn't on.
  expect(startAgentScheduler.mock.calls.map(([id]) => id)).toEqual(['rule', 'daily']);
  expect(events).toEqual([['calendar-updated', { agentsChanged: true }]]);
});

test('an update waits for running agents, and is installed once', async () => {
  vi.useFakeTimers();
  let idle = false;
  const quit = vi.fn();
  const emit = vi.fn();
  const { handlers } = createUpdates({ emit }, { fakeVersion: '2.0', isIdle: () => idle, quit });
  const install = () => handlers['install-update-now']?.(undefined, { via: 'app' });
  // Asking twice while agents run gets the same reply, but starts one wait and sends one status.
  expect(install()).toEqual({ ok: true, deferred: true });
  expect(install()).toEqual({ ok: true, deferred: true });
  expect(emit.mock.calls).toEqual([['update-status', { state: 'waiting-idle', version: '2.0' }]]);
  vi.advanceTimersByTime(60_000);
  expect(quit).not.toHaveBeenCalled();
  // Nothing announces that the agents have finished; the wait has to notice it by itself within 15
  // seconds.
  idle = true;
  vi.advanceTimersByTime(15_000);
  expect(quit).toHaveBeenCalledOnce();
  vi.useRealTimers();

  // Without a version to install the request is refused, even though nothing is running.
  const none = createUpdates({ emit }, { isIdle: () => true, quit });
  expect(none.handlers['install-update-now']?.(undefined, { via: 'app' })).toEqual({
    ok: false,
    reason: 'not-ready',
  });
});

// The log that the user can read. Each line is kept for the next page, stored with its run, and sent to the
// open page. Nothing here may throw.

import type { Activity, Engine } from '../engine/engine.ts';
import { type Handlers, type LogEntry, tryOrLog } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

const KEPT_LINES = 300;

export interface LogOptions {
  emit: Host['emit'];
  activeRun: Engine['activeRun'];
  recordRunLog: Activity['recordRunLog'];
  /** Also print each line on the console. */
  toConsole?: boolean;
}

export interface Log extends Pick<Host, 'sendLog' | 'logCalendar'> {
  /** Oldest first. */
  history(): LogEntry[];
  handlers: Handlers;
}

export function createLog({ emit, activeRun, recordRunLog, toConsole }: LogOptions): Log {
  let lines: LogEntry[] = [];

  const sendLog: Host['sendLog'] = (entry) => {
    const run = entry.agentId
      ? tryOrLog('run of a log line', () => activeRun(entry.agentId as string))
      : undefined;
    const runId = entry.runId ?? run?.runId;
    const line: LogEntry = { ...entry, ts: entry.ts ?? Date.now(), ...(runId && { runId }) };
    lines = [...lines, line].slice(-KEPT_LINES);
    if (runId) {
      tryOrLog('log on file', () =>
        recordRunLog({
          runId,
          agentId: entry.agentId ?? run?.agentId ?? '',
          agentName: run?.agentName || 'Agent',
          platform: run?.platform ?? '',
          channel: run?.channel ?? '',
          level: line.level ?? 'info',
          message: line.msg,
          ts: line.ts,
        }),
      );
    }
    if (toConsole) print(`${line.level ?? 'info'}: ${line.msg}`);
    emit('log', line);
  };

  return {
    sendLog,
    logCalendar(message, agentId) {
      print(`[CAL] ${message}`);
      sendLog({ level: 'info', msg: `[CAL] ${message}`, ...(agentId && { agentId }) });
    },
    history: () => lines,
    handlers: {
      'clear-log-history'() {
        lines = [];
        return { ok: true };
      },
    },
  };
}

/**
 * Log lines contain links and titles of strangers' posts. Control characters are removed, since a terminal
 * would execute them.
 */
function print(line: string): void {
  console.log(line.replace(/\p{Cc}+/gu, ' '));
}

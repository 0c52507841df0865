// Detects that the computer has slept, and prevents it from sleeping while there is work.

import { type ChildProcess, spawn } from 'node:child_process';
import type { Socket } from 'node:net';

const BEAT_MS = 5_000;
const LATE_MS = 30_000;

export interface SleepWatch {
  /** Checks now whether the computer has slept, and waits for the work that follows from that. */
  look(): Promise<void>;
  stop(): void;
}

/** Calls back after the computer has slept. */
export function watchSleep(onWoken: () => unknown): SleepWatch {
  let last = Date.now();
  let settled = Promise.resolve();
  const look = () => {
    const late = Date.now() - last - BEAT_MS > LATE_MS;
    last = Date.now();
    if (late) {
      settled = Promise.try(onWoken).then(
        () => {},
        (error) => console.error('[sleep]', error),
      );
    }
    return settled;
  };
  const timer = setInterval(look, BEAT_MS).unref();
  return { look, stop: () => clearInterval(timer) };
}

export interface SleepBlocker {
  start(): void;
  stop(): void;
  isStarted(): boolean;
}

/**
 * Prevents an idle computer from sleeping; the display may still switch off. The desktop shows `name` and
 * `reason` to the user. Does nothing on systems without this feature.
 */
export function createSleepBlocker(name: string, reason: string): SleepBlocker {
  let helper: ChildProcess | null = null;

  const launch = ([command, ...others]: string[][]) => {
    helper = null;
    if (!command) return;
    const child = spawn(command[0], command.slice(1), {
      stdio: [INPUT, 'ignore', 'ignore'],
      windowsHide: true,
    });
    const next = () => {
      if (helper === child) launch(others);
    };
    child.on('error', next);
    child.on('exit', next);
    child.stdin?.on('error', () => {});
    child.unref();
    (child.stdin as Socket | null)?.unref();
    helper = child;
  };
  return {
    start() {
      if (!helper) launch(helperCommands(name, reason));
    },
    stop() {
      const child = helper;
      helper = null;
      child?.stdin?.end();
      child?.kill();
    },
    isStarted: () => helper !== null,
  };
}

// All helper programs must end with this process, even after a crash. On Linux they notice that this pipe
// closes; on other systems they watch the process id.
const INPUT = process.platform === 'linux' ? 'pipe' : 'ignore';

function helperCommands(name: string, reason: string): string[][] {
  if (process.platform === 'darwin') return [['caffeinate', '-i', '-w', `${process.pid}`]];
  if (process.platform === 'win32') {
    const script = [
      `$power = Add-Type -Name Power -PassThru -MemberDefinition '[DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'`,
      '$power::SetThreadExecutionState(2147483649) | Out-Null', // ES_CONTINUOUS | ES_SYSTEM_REQUIRED
      `Wait-Process -Id ${process.pid}`,
    ];
    return [['powershell.exe', '-NoProfile', '-Command', script.join('; ')]];
  }
  const commands = [
    ['systemd-inhibit', '--what=idle', `--who=${name}`, `--why=${reason}`, 'cat'],
    ['gnome-session-inhibit', '--inhibit', 'suspend', '--app-id', name, '--reason', reason, 'cat'],
  ];
  // GNOME decides about sleep itself, without asking systemd.
  return /gnome|unity/i.test(process.env.XDG_CURRENT_DESKTOP ?? '') ? commands.reverse() : commands;
}

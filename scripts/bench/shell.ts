// The application's start, a request from a page to the main process and back, and what it costs while nobody
// uses it. Runs without windows, like the plain Chromium it is compared with.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Page } from 'puppeteer-core';
import { findBrowser, openWindow, rootSwitches } from '../../src/platform/platform.ts';
import { freePort } from '../../test/doubles/port.ts';
import { compared } from '../compared.ts';
import { buildMain } from '../main.mjs';
import { signInBeforehand } from '../sandbox/sign-in.ts';
import { liveForAYear } from '../year.ts';
import type { Measurement } from './bench.ts';

const root = join(import.meta.dirname, '../..');
/** How long to wait until the agents' browser, which starts after the window, has started too. */
const SETTLED_MS = 15_000;
const REST_MS = 10_000;
/** How long to wait until old files have been upgraded, which begins half a minute after the start. */
const UPKEEP_MS = 40_000;

/** What `npm start` runs. */
let main = '';

export async function bench(): Promise<Measurement[]> {
  // Must be done before the first start, since `startApplication` passes this path to Node.
  main = await buildMain();
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  try {
    // The awaits run one after the other, so the measurements do not disturb each other. They
    // share the folder, but each application start gets its user data from a folder of its own
    // group.
    return [...(await measureStart(folder)), ...(await measureYear(folder)), await measureRoundTrip(folder)];
  } finally {
    // Tries again for a while, because processes that have just ended can leave files busy for a
    // moment.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

async function measureStart(folder: string): Promise<Measurement[]> {
  const userDataDir = join(folder, 'user');
  await signInBeforehand(userDataDir);
  const held = join(folder, 'held');
  // What both sides return has an `end`, which `compared` calls after each turn. Closing is
  // therefore not timed, and the next start begins without the previous program.
  const launch = await compared(
    'from the start to a usable main page, beside an empty window',
    () => startApplication(userDataDir, held),
    () => startBare(folder),
    { rounds: 5, goal: 1.7 },
  );

  // Both stay open side by side from here on, so that they rest under the same conditions.
  const app = await startApplication(userDataDir, held);
  const bare = await startBare(folder);
  await wait(SETTLED_MS);
  const before = [cpuSeconds(app.pid), cpuSeconds(bare.pid)];
  await wait(REST_MS);
  // 0.05 seconds of processor time within the 10 seconds give 0.05 / 10,000 * 100,000 = 0.5
  // hundredths of a core.
  const load = [cpuSeconds(app.pid), cpuSeconds(bare.pid)].map(
    (seconds, side) => ((seconds - before[side]) / REST_MS) * 100_000,
  );
  // Has to be read while both still run, because their entries in /proc disappear with them.
  const memory = [megabytes(app.pid), megabytes(bare.pid)];
  await Promise.all([app.end(), bare.end()]);
  const longest = Number(readFileSync(held, 'utf8'));
  return [
    launch,
    {
      name: 'memory at rest, beside an empty window',
      ratio: memory[0] / memory[1],
      detail: `${memory[0].toFixed(0)} MB beside ${memory[1].toFixed(0)} MB`,
    },
    {
      name: 'processor load at rest, in hundredths of a core',
      ratio: load[0],
      detail: `beside ${load[1].toFixed(2)}`,
    },
    heldFor('longest time that anything held the main thread, in 50 ms', longest),
  ];
}

/**
 * A ratio of 1 stands for 50 ms: 80 ms give 1.6, which is above the goal.
 */
const heldFor = (name: string, ms: number): Measurement => ({
  name,
  ratio: ms / 50,
  goal: 1,
  detail: `${ms.toFixed(0)} ms`,
});

/** Measures the second start: the first one upgrades the files of earlier versions. */
async function measureYear(folder: string): Promise<Measurement[]> {
  const userDataDir = join(folder, 'year');
  await signInBeforehand(userDataDir);
  liveForAYear(userDataDir);
  const held = join(folder, 'year-held');
  const stay = async () => {
    const app = await startApplication(userDataDir, held);
    await wait(UPKEEP_MS);
    await app.end();
  };
  // Lets the upgrade finish, so that the timed starts below find files that are already upgraded.
  await stay();
  const launch = await compared(
    'the same with 30 agents and a year of history',
    () => startApplication(userDataDir, held),
    () => startBare(folder),
    { rounds: 5, goal: 1.7 },
  );
  // The timed starts are ended as soon as the page is usable. This longer stay also takes in the
  // work that begins later, before the file is read.
  await stay();
  return [launch, heldFor('what held the main thread then, in 50 ms', Number(readFileSync(held, 'utf8')))];
}

/**
 * A started program. `pid` is the root from which `family` finds its other processes, and `end`
 * has the name that `compared` looks for.
 */
interface Running {
  pid: number;
  end(): Promise<void>;
}

/** Resolves when the main page can be used. */
async function startApplication(userDataDir: string, held: string): Promise<Running> {
  // New ports for each start, so that it does not depend on the previous one having released its
  // own.
  const windowPort = await freePort();
  // `--import` loads `held.mjs` before the application and in the same process. Output is ignored,
  // so no pipe has to be emptied.
  const program = spawn(
    process.execPath,
    [`--import=${pathToFileURL(join(import.meta.dirname, 'held.mjs'))}`, main],
    {
      stdio: 'ignore',
      env: {
        ...process.env,
        NODE_COMPILE_CACHE: join(root, 'build/compiled'),
        TARVO_ENV_FILE: '',
        API_BASE_URL: '',
        DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere',
        TARVO_HEADLESS: '1',
        TARVO_USER_DATA: userDataDir,
        TARVO_WINDOW_PORT: String(windowPort),
        TARVO_DEBUG_PORT: String(await freePort()),
        TARVO_BENCH_HELD: held,
      },
    },
  );
  const page = await firstPage(windowPort, program);
  // Checks again whenever the document changes, which notices the button as soon as it is added.
  await page.waitForFunction(() => document.querySelector('#btn-add-agent'), { polling: 'mutation' });
  // Only lets go of the browser. Closing it would close the window that is being measured.
  await page.browser().disconnect();
  return running(program);
}

/**
 * Uses the same profile folder each time, so the previous browser must have ended before this is
 * called again.
 */
async function startBare(folder: string): Promise<Running> {
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    userDataDir: join(folder, 'bare'),
    pipe: true,
    args: ['--app=data:text/html,<title>Empty</title>', ...rootSwitches()],
  });
  const [page] = await browser.pages();
  await page.waitForFunction(() => document.readyState === 'complete');
  return { pid: browser.process()?.pid ?? 0, end: () => browser.close() };
}

async function firstPage(port: number, program: ChildProcess): Promise<Page> {
  // The port refuses connections until the window's browser listens, so this tries again every 10
  // ms. It gives up when the program has exited, which would otherwise mean waiting forever.
  while (program.exitCode === null) {
    try {
      const browser = await puppeteer.connect({
        browserURL: `http://127.0.0.1:${port}`,
        defaultViewport: null,
      });
      return (await browser.pages())[0];
    } catch {
      await wait(10);
    }
  }
  throw new Error('The application has ended.');
}

function running(program: ChildProcess): Running {
  return {
    pid: program.pid ?? 0,
    async end() {
      // Listens before sending the signal, so that the exit cannot be missed.
      const ended = once(program, 'exit');
      program.kill();
      await ended;
    },
  };
}

/** The same window, asked through `tarvo` and through the simplest binding that can return an answer. */
async function measureRoundTrip(folder: string): Promise<Measurement> {
  const pagesDir = join(folder, 'pages');
  writePage(pagesDir);
  const window = await openWindow({
    browserPath: findBrowser(),
    profileDir: join(folder, 'window'),
    pagesDir,
    size: { width: 900, height: 700 },
    minimum: { width: 400, height: 300 },
    iconClass: 'tarvo-bench',
    headless: true,
    log: () => {},
    globalName: 'tarvo',
    methods: { echo: 'echo' },
    subscriptions: {},
    // Returns the question unchanged, so that the time is spent on the way there and back.
    handle: async (_channel, payload) => payload,
  });
  const { client, page } = window;
  await window.load('index.html');
  client.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    // The event reports calls of other bindings too.
    if (name !== 'bare') return;
    // The payload is a string that is pasted in as code: for question 17 the page runs
    // `answered(17)`, which resolves the promise that waits there. It runs in the context that
    // asked, where `answered` was set.
    const expression = `answered(${payload})`;
    client.send('Runtime.evaluate', { expression, contextId: executionContextId }).catch(() => {});
  });
  await client.send('Runtime.addBinding', { name: 'bare' });
  // `how` is pasted into the loop and can use its `n`. The 200 questions go one after the other,
  // so a reported time stands for 200 of them. In the bare variant, `answered` is set before
  // `bare` is called, so the answer finds its own promise.
  const ask = (how: string) =>
    page.evaluate(`(async () => { for (let n = 0; n < 200; n++) await ${how}; })()`);
  const measured = await compared(
    'a question from a page to the main process, beside a bare binding',
    () => ask('tarvo.echo(n)'),
    () => ask('new Promise((resolve) => { globalThis.answered = resolve; bare(String(n)); })'),
    { rounds: 30, goal: 1.2 },
  );
  await window.close();
  return measured;
}

function writePage(folder: string): void {
  // `mkdirSync` fails if the folder exists, so an old one is removed first.
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder);
  writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Bench</title>');
}

/** A process and everything that it started. */
function family(pid: number): number[] {
  const parents = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((name) => {
      // A process can end between the listing and the reading of its file. It is then left out.
      try {
        return [{ pid: Number(name), parent: Number(stat(Number(name))[1]) }];
      } catch {
        return [];
      }
    });
  const members = [pid];
  // The list grows while it is walked, and the loop reaches the added entries too. If 10 started
  // 11 and 11 started 12, the result is 10, 11, 12.
  for (const member of members) {
    members.push(...parents.filter(({ parent }) => parent === member).map(({ pid }) => pid));
  }
  return members;
}

/** The fields of /proc/<pid>/stat after the program's name. */
function stat(pid: number): string[] {
  // The name stands in parentheses and may itself contain spaces, so the text is cut after the
  // last one. `12 (my app) S 5` gives `S` at index 0 and the parent, 5, at index 1.
  return readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
}

function cpuSeconds(pid: number): number {
  // Indexes 11 and 12 are the time spent in the program's own code and in the kernel, in ticks.
  const ticks = family(pid).map((member) => Number(stat(member)[11]) + Number(stat(member)[12]));
  // Linux reports 100 ticks a second, so 250 ticks are 2.5 seconds.
  return ticks.reduce((sum, own) => sum + own, 0) / 100;
}

/** Memory shared between processes counts once. */
function megabytes(pid: number): number {
  const kilobytes = family(pid).map((member) => {
    const rollup = readFileSync(`/proc/${member}/smaps_rollup`, 'utf8');
    // Pss divides each shared page among its users: one that four processes share counts a quarter
    // in each, and once in the sum.
    return Number(/^Pss:\s+(\d+)/m.exec(rollup)?.[1]);
  });
  return kilobytes.reduce((sum, own) => sum + own, 0) / 1024;
}

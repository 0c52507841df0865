// Starts the whole application like `npm start`, with its own data folder and without visible windows, and
// controls it through its window. Addresses for the user's browser are only recorded.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import puppeteer, { type Browser, type Page } from 'puppeteer-core';
import { onTestFinished } from 'vitest';
import { buildPages } from '../../scripts/pages.mjs';
import { endOrphan } from '../../src/platform/browser/process.ts';
import type { Agent, AgentState, Tarvo } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { pressButton } from '../account-service/press-button.ts';
import { freePort } from '../doubles/port.ts';
import { writeProgram } from '../platform/temporary.ts';

const MAIN = join(import.meta.dirname, '../../src/shell/main.ts');

/** For things that take a while, and much longer on a busy machine. */
export const TIMEOUT = { timeout: 280_000, interval: 50 };

export interface StartOptions {
  /** The data folder of an earlier start. Default: a new one. */
  userDataDir?: string;
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** The bundled application that `npm start` builds, to test it in place of the source code. */
  main?: string;
}

export type Application = Awaited<ReturnType<typeof startApplication>>;

/** `files` are the contents of the data folder, as an earlier start would have left them. */
export function temporaryUserData(files: Record<string, object> = {}): string {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-app-'));
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(join(folder, 'tarvo-ai'), { recursive: true });
    writeFileSync(join(folder, 'tarvo-ai', name), JSON.stringify(content));
  }
  onTestFinished(async () => {
    // The browser of an application that was killed would run forever.
    await endOrphan(join(folder, 'tarvo-browser'));
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  });
  return folder;
}

/** Everything that an agent remembers. The pages get only what they show. */
export function stateOf(userDataDir: string, { id, platform }: Pick<Agent, 'id' | 'platform'>): AgentState {
  const secrets = { available: false, seal: String, open: String };
  const file = createStore({ userDataDir, secrets }).getStateFile(id, platform);
  return JSON.parse(readFileSync(file, 'utf8'));
}

/**
 * The files that contain this text. Call this only after the application has ended, since files come and go
 * while it runs.
 */
export function filesWith(text: string, userDataDir: string): string[] {
  return readdirSync(userDataDir, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((file) => readFileSync(file).includes(text));
}

/** Starts only the program, for starts that open no window. */
export async function launch({
  userDataDir = temporaryUserData(),
  args = [],
  env = {},
  main = MAIN,
}: StartOptions = {}) {
  await buildPages();
  const windowPort = await freePort();
  const browserLog = join(userDataDir, 'opened-addresses');
  const program = spawn(process.execPath, [main, ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      NODE_COMPILE_CACHE: join(import.meta.dirname, '../../build/compiled'),
      TARVO_ENV_FILE: '',
      API_BASE_URL: '',
      DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere',
      TARVO_USER_DATA: userDataDir,
      TARVO_HEADLESS: '1',
      TARVO_WINDOW_PORT: String(windowPort),
      TARVO_DEBUG_PORT: String(await freePort()),
      TARVO_LOG_STDOUT: '1',
      TARVO_TEST_NETWORK: '1',
      TARVO_TEST_PICTURES: '0',
      BROWSER: writeProgram(userDataDir, 'browser', `echo "$1" >> "${browserLog}"`),
      ...env,
    },
  });
  let output = '';
  for (const stream of [program.stdout, program.stderr]) stream.on('data', (text) => (output += text));
  const exited = once(program, 'exit');
  const end = async (signal?: NodeJS.Signals) => {
    program.kill(signal);
    await exited;
  };
  onTestFinished(async () => {
    const hung = setTimeout(() => program.kill('SIGKILL'), 10_000);
    await end();
    clearTimeout(hung);
  });
  return {
    program,
    userDataDir,
    windowPort,
    exited,
    end,
    output: () => output,
    openedAddresses: () =>
      // The last line is empty, or still being written.
      existsSync(browserLog) ? readFileSync(browserLog, 'utf8').split('\n').slice(0, -1) : [],
  };
}

export async function startApplication(options: StartOptions = {}) {
  const launched = await launch(options);
  const window = await connect(launched.windowPort, launched);
  onTestFinished(() => window.disconnect());
  // The port may be open before the window is.
  const shown = await window.waitForTarget((target) => target.type() === 'page', { timeout: 280_000 });
  const page = (await shown.page()) as Page;
  page.setDefaultTimeout(280_000); // a busy machine is slow
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') console.log(`${await stateOfPage(page)}\n${launched.output()}`);
  });
  return {
    ...launched,
    page,
    /** Ends the program like a crash or a power cut. */
    async kill() {
      await launched.end('SIGKILL');
      // The window stays open because of its port, so close it here.
      await window.close();
    },
    /** Waits until the window shows the page with this name. The folders above it may have the same name. */
    shows: (name: string) =>
      page.waitForFunction((name) => location.pathname.endsWith(`/${name}/index.html`), {}, name),
    ask: <M extends keyof Tarvo>(method: M, payload?: unknown) => ask(page, method, payload),
    /** For a request after which the window changes to another page, so that no answer arrives. */
    tell: (method: keyof Tarvo, payload?: unknown) => {
      ask(page, method, payload).catch(() => {});
    },
    /** Signs in like a person: with the button on the page, then the one in the browser. */
    async signIn() {
      const before = launched.openedAddresses().length;
      await page.locator('#btn-google-signin').click();
      while (launched.openedAddresses().length === before) await new Promise((next) => setTimeout(next, 20));
      const address = new URL(launched.openedAddresses().at(-1) ?? '');
      const back = await pressButton(address.origin, address.searchParams.get('callback') ?? '');
      await fetch(back);
      await page.locator('#btn-add-agent').wait();
    },
  };
}

/** For a failed test: what its window shows, if it still responds. */
async function stateOfPage(page: Page): Promise<string> {
  const { promise: silence, resolve } = Promise.withResolvers<string>();
  setTimeout(resolve, 5_000, 'no answer').unref();
  const answer = (text: Promise<string>) =>
    Promise.race([text, silence]).catch((error: Error) => error.message);
  const document = answer(page.evaluate(() => `${location.pathname} ${globalThis.document.readyState}`));
  const frame = answer(
    page.evaluate(() => new Promise<string>((next) => requestAnimationFrame(() => next('drawn')))),
  );
  return `The window: ${page.url()}, ${await document}, ${await frame}`;
}

// biome-ignore lint/suspicious/noExplicitAny: each test knows what answer it expects
function ask(page: Page, method: string, payload: unknown): Promise<any> {
  return page.evaluate(
    // biome-ignore lint/suspicious/noExplicitAny: any method of the page's object
    (method, payload) => (globalThis as any).tarvo[method](payload),
    method,
    payload,
  );
}

async function connect(
  port: number,
  { program, output }: { program: { exitCode: number | null }; output(): string },
): Promise<Browser> {
  for (;;) {
    if (program.exitCode !== null) throw new Error(`The application has ended:\n${output()}`);
    try {
      return await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
    } catch {
      await new Promise((next) => setTimeout(next, 50));
    }
  }
}

/** A time zone in which it is noon now, so that no work that is scheduled for the night begins. */
export function noonZone(): string {
  const ahead = 12 - new Date().getUTCHours();
  return `Etc/GMT${ahead > 0 ? '-' : '+'}${Math.abs(ahead)}`;
}

// Setting up an agent in the whole application, from entering a product's address to saving the tried-out
// agent. Measures only our own time: the stand-ins of the model and the sites answer at once, and the user
// decides at once.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import puppeteer, { type Page } from 'puppeteer-core';
import { answerInterview, NORTHWIND, northwindSite } from '../../test/doubles/interview.ts';
import { startLlm } from '../../test/doubles/llm.ts';
import { freePort } from '../../test/doubles/port.ts';
import { createReddit } from '../../test/doubles/reddit/reddit.ts';
import { serveSites } from '../../test/doubles/sites.ts';
import { signInBeforehand } from '../sandbox/sign-in.ts';
import type { Measurement } from './bench.ts';

const root = join(import.meta.dirname, '../..');
const GOAL_S = 3;
/**
 * Must stay 3 as long as bench takes the second of the sorted rounds as the median.
 */
const ROUNDS = 3;
/** More threads than an agent needs, as in a real community. */
const THREADS = Array.from(
  { length: 8 },
  (_, index) => `
## The late invoice, part ${index + 1}: do you call them?
r/freelance by mila${index}, ${index + 3}h ago, 40 points

- bea, 2h ago, 10 points: Did you ever ask who runs the payments there?
`,
).join('');

/**
 * The rounds run one after the other, since programs running side by side would slow each other
 * down. Whole rounds are ranked by their total, so the steps shown in the detail come from one
 * real round. Totals of 2900, 2500 and 3100 ms give 2900, a ratio of 2.9 against the goal of 3.
 */
export async function bench(): Promise<Measurement[]> {
  const rounds: Map<string, number>[] = [];
  for (let round = 0; round < ROUNDS; round++) rounds.push(await build());
  const total = (steps: Map<string, number>) => [...steps.values()].reduce((sum, ms) => sum + ms, 0);
  const [, median] = rounds.toSorted((one, other) => total(one) - total(other));
  return [
    {
      name: 'from an address to a tried and saved agent, in seconds',
      ratio: total(median) / 1000,
      goal: GOAL_S,
      detail: [...median].map(([step, ms]) => `${step} ${ms.toFixed(0)}`).join(', '),
    },
  ];
}

/**
 * The order matters: the sites and the model must be listening before the program starts, because
 * it gets their addresses through its environment, and the sign-in has to be in the folder that
 * the program then opens.
 */
async function build(): Promise<Map<string, number>> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const reddit = createReddit({ threads: THREADS, thinks: 0 });
  const sites = await serveSites({ 'reddit.com': reddit.site, [NORTHWIND]: northwindSite });
  // The interview's own answers come first. Only a request it does not know gets a fixed one: 0
  // where numbers are asked for, otherwise 1.
  const llm = await startLlm(
    (request) => answerInterview(request) ?? (request.user.includes('Return the numbers') ? '0' : '1'),
  );
  await signInBeforehand(folder);
  const [windowPort, browserPort] = [await freePort(), await freePort()];
  const pace = pathToFileURL(join(root, 'test/doubles/pace.ts'));
  // The pace module is imported before main.ts runs. The settings follow the inherited
  // environment, so they win over variables of the same name on this machine. Output is ignored,
  // so it needs no reader.
  const program = spawn(process.execPath, [`--import=${pace}`, join(root, 'src/shell/main.ts')], {
    stdio: 'ignore',
    env: {
      ...process.env,
      NODE_COMPILE_CACHE: join(root, 'build/compiled'),
      TARVO_ENV_FILE: '',
      TARVO_TEST_NETWORK: '1',
      API_BASE_URL: '',
      DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere',
      TARVO_HEADLESS: '1',
      TARVO_PACE: '0.0001',
      TARVO_USER_DATA: folder,
      TARVO_WINDOW_PORT: String(windowPort),
      TARVO_DEBUG_PORT: String(browserPort),
      TARVO_BROWSER_ARGS: sites.browserArgs,
      TARVO_PROVIDERS_URL: llm.url,
    },
  });
  try {
    const window = await connect(windowPort);
    const [page] = await window.pages();
    const browser = await connect(browserPort);
    // The session has to be in the agents' browser before the steps begin, because measure only
    // presses the login button and never enters a name or password. Disconnecting leaves the
    // browser running.
    await browser.setCookie(reddit.session('maya_builds'));
    await browser.disconnect();
    const steps = await measure(page);
    await window.disconnect();
    return steps;
  } finally {
    // Listens before killing, so the exit cannot slip by in between. The servers and the folder go
    // only after the program has ended, since it uses them until then.
    const ended = once(program, 'exit');
    program.kill();
    await ended;
    await Promise.all([sites.close(), llm.close()]);
    // Tries again for a while, as files can remain locked briefly after the program has ended.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

/**
 * Tries every 50 ms until a browser answers on the port, because the program needs a while to open
 * it. There is no limit, so a port that never opens keeps this waiting. Without a default viewport
 * the page keeps the size of its window.
 */
async function connect(port: number) {
  for (;;) {
    try {
      return await puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null });
    } catch {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }
}

/** Times the steps. What the user would spend on reading and deciding between them is not counted. */
async function measure(page: Page): Promise<Map<string, number>> {
  const steps = new Map<string, number>();
  // Looks again whenever the document changes instead of at intervals, so the measured times
  // contain no waiting for the next look.
  const shows = (selector: string) =>
    page.waitForFunction((wanted) => document.querySelector(wanted), { polling: 'mutation' }, selector);
  // Clicks through the DOM, so the element need not be scrolled into view and no mouse movement is
  // timed.
  const press = async (selector: string) => {
    await shows(selector);
    await page.$eval(selector, (element) => (element as HTMLElement).click());
  };
  /** Measures from a click until its result is shown. */
  const step = async (name: string, selector: string, next: string) => {
    // Waits for the button before the clock starts, so only what follows the click is counted.
    await shows(selector);
    const start = performance.now();
    await press(selector);
    await shows(next);
    // Steps of the same name add up: the answers in the chat and the two pages before it together
    // make up "questions".
    steps.set(name, (steps.get(name) ?? 0) + performance.now() - start);
  };

  await press('#btn-add-agent');
  await shows('#ai-site-url');
  await page.type('#ai-site-url', NORTHWIND);
  await step('site', '#ai-next-site', '#panel-ai-goal');
  await press('#ai-goal-drive-awareness');
  await step('questions', '#ai-next-goal', '#panel-ai-skill');
  await press('input[name="platform"][value="reddit-reply"]');
  await step('questions', '#ai-next-skill', '.chips .button');
  // The chips of the question just answered would match a plain selector at once. Asking for chips
  // after a certain bubble waits for the next question: the third bubble for 2, the fifth for 4.
  for (const count of [2, 4]) {
    await step('questions', '.chips .button', `.bubble:nth-of-type(${count + 1}) ~ .chips .button`);
  }
  // The last answer brings a card instead of more chips, so it stands outside the loop.
  await step('questions', '.chips .button', '.chat-card .button');
  await step('voice', '.chat-card .button', '#ai-review-content');
  await step('review', '#ai-confirm-review', '#btn-open-browser');
  await step('login', '#btn-open-browser', '#next-6:enabled');
  await step('search', '#next-6', '#btn-approve:enabled');
  await press('#btn-approve');
  // The page shows the result for a moment before it goes on.
  await step('reply', '#btn-execute-trial', '#trial-draft .dot.good');
  // The next step waits for an enabled launch button before it starts its clock, so the effect of
  // the consent is not part of "saving".
  await press('#risk-consent-checkbox');
  await step('saving', '#btn-launch:enabled', '.agent-card-highlight');
  return steps;
}

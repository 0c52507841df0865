// Opens a page of the application in a real Chromium, with a stand-in for the main process:
//
//   const pages = await launchPages();
//   afterAll(() => pages.close());
//
//   const main = await pages.open('main', { answers: { getAgents: [agent], logout: () => ({ ok: true }) } });
//   await main.send('init', { agents: [agent], … });
//   await main.click('#btn-add-agent');
//   expect(await main.called('addAgent')).toEqual([undefined]);
//   await main.close();
//
// An answer may be a promise, so that the request has to wait. Requests without a given answer get the
// neutral answer that is defined for them. `close` fails if there was a script error, or a violation of the
// page's content policy.

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Browser, Page, Viewport } from 'puppeteer-core';
import { buildPages } from '../../scripts/pages.mjs';
import {
  type EventName,
  type EventPayload,
  methodChannels,
  requests,
  subscriptionEvents,
  type Tarvo,
} from '../../src/shared/shared.ts';
import { launchTestBrowser } from '../doubles/chromium.ts';

/** Other tests keep the machine busy. */
const TIMEOUT = 60_000;

type Method = Exclude<keyof Tarvo, `on${string}`>;
type Answer<M extends Method> = Awaited<ReturnType<Tarvo[M]>>;
type Payload<M extends Method> = Parameters<Tarvo[M]>[0];

export type Answers = {
  [M in Method]?: Answer<M> | ((payload: Payload<M>) => Answer<M> | Promise<Answer<M>>);
};

export interface OpenOptions {
  answers?: Answers;
  /** The content of the page's local and session storage. */
  storage?: Storages;
  viewport?: Viewport;
  /** Stops the page's clock at this time. Timers run only when `pass` is called. */
  clock?: number;
  reducedMotion?: boolean;
}

interface Storages {
  local?: Record<string, string>;
  session?: Record<string, string>;
}

export interface OpenPage {
  page: Page;
  /** May be changed while the page is open. */
  answers: Answers;
  /** Payloads of the calls so far. Waits until there are at least `times`. */
  called<M extends Method>(method: M, times?: number): Promise<Payload<M>[]>;
  /** How often a method has been called. */
  count(method: Method): number;
  send<E extends EventName>(event: E, payload: EventPayload<E>): Promise<void>;
  /**
   * Clicks an element as soon as it exists. This is much faster than `page.click`, which moves the pointer.
   */
  click(selector: string): Promise<void>;
  /** With `clock`: advances the clock by this many milliseconds, and runs the timers that are due. */
  pass(ms: number): Promise<void>;
  /** Reloads the page with what it has stored. After `page.reload`, a busy browser sometimes shows older data. */
  reload(): Promise<void>;
  /** Waits until the element's text equals or matches this. */
  reads(selector: string, text: string | RegExp): Promise<void>;
  /** Waits until no such element is visible. */
  gone(selector: string): Promise<void>;
  /** Whether such an element exists now. */
  has(selector: string): Promise<boolean>;
  /** The texts of all such elements, one line each. */
  texts(selector: string): Promise<(string | undefined)[]>;
  /** The current value of a field. */
  value(selector: string): Promise<string>;
  close(): Promise<void>;
}

/** `from` is a folder with pages. Default: those of the application. */
export async function launchPages(from?: string) {
  const out = await mkdtemp(join(tmpdir(), 'tarvo-pages-'));
  const [browser] = await Promise.all([launchTestBrowser(), buildPages({ from, out })]);
  const free: Tab[] = [];
  return {
    async open(name: string, options: OpenOptions = {}): Promise<OpenPage> {
      const tab = free.pop() ?? (await newTab(browser));
      return openIn(tab, join(out, name, 'index.html'), options, () => free.push(tab));
    },
    async close() {
      await browser.close();
      await rm(out, { recursive: true, force: true });
    },
  };
}

/** Opening a tab takes longer than loading a page, so the tests reuse tabs. */
interface Tab {
  page: Page;
  answers: Answers;
  calls: { method: string; payload: unknown }[];
  problems: string[];
  /** Scripts that run in the page before its own. */
  scripts: string[];
}

async function newTab(browser: Browser): Promise<Tab> {
  const context = await browser.createBrowserContext();
  const page = await context.newPage();
  const tab: Tab = { page, answers: {}, calls: [], problems: [], scripts: [] };
  page.on('pageerror', (error) => tab.problems.push(String(error)));
  page.on('console', (line) => {
    if (line.type() === 'error') tab.problems.push(line.text());
  });
  await page.exposeFunction('__ask', async (method: string, payload: unknown) => {
    tab.calls.push({ method, payload });
    const answer = tab.answers[method as Method];
    const given = typeof answer === 'function' ? await answer(payload as never) : answer;
    return given === undefined ? requests[methodChannels[method]].neutral : given;
  });
  return tab;
}

async function openIn(tab: Tab, file: string, options: OpenOptions, free: () => void): Promise<OpenPage> {
  const {
    answers = {},
    storage = {},
    viewport = { width: 1500, height: 960 },
    reducedMotion = true,
    clock,
  } = options;
  const { page } = tab;
  Object.assign(tab, { answers, calls: [], problems: [] });
  await page.setViewport(viewport);
  await page.emulateMediaFeatures([
    { name: 'prefers-reduced-motion', value: reducedMotion ? 'reduce' : 'no-preference' },
  ]);
  for (const script of tab.scripts) await page.removeScriptToEvaluateOnNewDocument(script);
  const methods = Object.keys(methodChannels);
  const beginWith = (stored: Storages) =>
    page.evaluateOnNewDocument(standIn, methods, subscriptionEvents, stored);
  const scripts = [await beginWith(storage)];
  if (clock !== undefined) scripts.push(await page.evaluateOnNewDocument(holdClock, clock));
  tab.scripts = scripts.map(({ identifier }) => identifier);
  // The pointer is still where the previous test left it.
  await page.mouse.move(0, 0);
  await page.goto(pathToFileURL(file).href);

  const payloads = (method: string) =>
    tab.calls.filter((call) => call.method === method).map(({ payload }) => payload);
  return {
    page,
    answers,
    async called(method, times = 1) {
      const deadline = Date.now() + TIMEOUT;
      while (payloads(method).length < times) {
        if (Date.now() > deadline) {
          throw new Error(`${method} was called ${payloads(method).length} times, not ${times}.`);
        }
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
      return payloads(method) as never;
    },
    count: (method) => payloads(method).length,
    send: (event, payload) =>
      page.evaluate(
        (name, value) => (window as unknown as Sender).__send(name, value),
        event,
        payload as never,
      ),
    pass: (ms) => page.evaluate((time) => (window as unknown as Sender).__pass(time), ms),
    async click(selector) {
      const element = await page.waitForSelector(selector, { timeout: TIMEOUT });
      await element?.evaluate((it) => (it as HTMLElement).click());
    },
    async reload() {
      const stored = await page.evaluate(() => ({
        local: { ...localStorage },
        session: { ...sessionStorage },
      }));
      await page.removeScriptToEvaluateOnNewDocument(tab.scripts[0]);
      tab.scripts[0] = (await beginWith(stored)).identifier;
      await page.reload();
    },
    async reads(selector, text) {
      const [source, flags] = text instanceof RegExp ? [text.source, text.flags] : [text, null];
      const found = await page
        .waitForFunction(hasText, { timeout: TIMEOUT }, selector, source, flags)
        .catch(() => undefined);
      if (found) return;
      const is = await page.$$eval(selector, (all) => all.map((one) => one.textContent?.trim()));
      throw new Error(`${selector} reads ${JSON.stringify(is)}, not ${text}`);
    },
    async gone(selector) {
      await page.waitForSelector(selector, { hidden: true, timeout: TIMEOUT });
    },
    has: async (selector) => (await page.$(selector)) !== null,
    texts: (selector) =>
      page.$$eval(selector, (all) => all.map((one) => one.textContent?.replace(/\s+/g, ' ').trim())),
    value: (selector) => page.$eval(selector, (field) => (field as HTMLInputElement).value),
    async close() {
      const { problems } = tab;
      await page.goto('about:blank');
      free();
      if (problems.length > 0) throw new Error(problems.join('\n'));
    },
  };
}

interface Sender {
  __send(event: string, payload: unknown): void;
  __pass(ms: number): void;
}

/** Runs in the page before its own scripts. */
function standIn(methods: string[], subscriptions: Record<string, string>, storage: Storages): void {
  if (location.protocol !== 'file:') return;
  const ask = (globalThis as unknown as { __ask: (method: string, payload: unknown) => unknown }).__ask;
  const listeners: Record<string, ((payload: unknown) => void)[]> = {};
  const tarvo: Record<string, unknown> = {};
  for (const method of methods) tarvo[method] = (payload: unknown) => ask(method, payload);
  for (const [method, event] of Object.entries(subscriptions)) {
    listeners[event] = [];
    tarvo[method] = (listener: (payload: unknown) => void) => listeners[event].push(listener);
  }
  Object.assign(globalThis, {
    tarvo,
    __send: (event: string, payload: unknown) => {
      for (const listener of listeners[event]) listener(payload);
    },
  });
  // Removes the data of the previous test in this tab.
  localStorage.clear();
  sessionStorage.clear();
  for (const [key, value] of Object.entries(storage.local ?? {})) localStorage.setItem(key, value);
  for (const [key, value] of Object.entries(storage.session ?? {})) sessionStorage.setItem(key, value);
}

/** Runs in the page before its own scripts. */
function holdClock(start: number): void {
  let now = start;
  let last = 0;
  const timers = new Map<number, { at: number; every?: number; run(): void }>();
  const add =
    (repeats: boolean) =>
    (run: (...args: unknown[]) => void, ms = 0, ...args: unknown[]) => {
      timers.set(++last, { at: now + ms, every: repeats ? ms : undefined, run: () => run(...args) });
      return last;
    };
  const remove = (id: number) => void timers.delete(id);
  const RealDate = Date;
  Object.assign(globalThis, {
    Date: class extends RealDate {
      constructor(...args: []) {
        if (args.length > 0) super(...args);
        else super(now);
      }
      static override now = () => now;
    },
    setTimeout: add(false),
    setInterval: add(true),
    clearTimeout: remove,
    clearInterval: remove,
    __pass(ms: number) {
      const until = now + ms;
      for (;;) {
        const next = [...timers].filter(([, { at }]) => at <= until).sort(([, a], [, b]) => a.at - b.at)[0];
        if (!next) break;
        const [id, timer] = next;
        now = timer.at;
        if (timer.every === undefined) timers.delete(id);
        else timer.at += Math.max(1, timer.every);
        timer.run();
      }
      now = until;
    },
  });
}

function hasText(selector: string, text: string, flags: string | null): boolean {
  const is = document.querySelector(selector)?.textContent?.replace(/\s+/g, ' ').trim();
  if (is === undefined) return false;
  return flags === null ? is === text : new RegExp(text, flags).test(is);
}

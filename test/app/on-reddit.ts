// Starts the whole application with one agent whose account is logged in to the stand-in for Reddit, or
// without any agent.

import puppeteer from 'puppeteer-core';
import { onTestFinished, vi } from 'vitest';
import type { Agent } from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { answerInterview, NORTHWIND, northwindSite } from '../doubles/interview.ts';
import { type Answerer, type ModelRequest, startLlm } from '../doubles/llm.ts';
import { freePort } from '../doubles/port.ts';
import { createReddit } from '../doubles/reddit/reddit.ts';
import { serveSites } from '../doubles/sites.ts';
import { temporaryUserData } from './application.ts';
import { startLoggedIn } from './logged-in.ts';

export const THREAD = `
## How do you find your first customers?
r/SaaS by mila, 5h ago, 40 points

- otto, 4h ago, 30 points: I called ninety people from the public register.
- bea, 2h ago, 10 points: Did you ask anybody for money at all?
`;
/** The same thread about other customers and among other people, since nobody gets two answers in a week. */
export const threadAbout = (kind: string) =>
  THREAD.replace('customers', `${kind} customers`).replace(/mila|otto|bea/g, (name) => `${name}_${kind}`);

/** What the agent writes to bea. */
export const REPLY = 'Ask for money first.';

const AGENT: Agent = {
  id: 'a',
  platform: 'reddit-reply',
  personaName: 'Ada',
  onboardingComplete: true,
  redditUsername: 'ada',
  keywords: ['customers'],
  subreddits: ['SaaS'],
  aiProvider: 'ollama',
};

/** The rule that the agent learns from each correction. */
export const RULE = 'Say it in one sentence.';

/**
 * `write` returns the texts of replies and posts. Without `settings`, there is no agent, and nobody is logged
 * in.
 */
export async function startOnReddit(
  write: (request: ModelRequest) => string | Promise<string> = () => REPLY,
  settings: Partial<Agent> | null = {},
  others: Partial<Agent>[] = [],
) {
  const reddit = createReddit({ threads: THREAD, thinks: 50 });
  const sites = await serveSites({ 'reddit.com': reddit.site, [NORTHWIND]: northwindSite });
  onTestFinished(sites.close);
  const answer: Answerer = (request) => {
    const { user } = request;
    const inInterview = answerInterview(request);
    if (inInterview) return inInterview;
    if (/Write the reply\.|^Write one original/.test(user)) return write(request);
    if (user.includes('What is the rule?'))
      return JSON.stringify({ text: RULE, scope: 'style', known: null });
    return user.includes('Return the numbers') ? '0' : '2';
  };
  const llm = await startLlm(answer);
  onTestFinished(llm.close);
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const secrets = { available: false, seal: String, open: String };
  const agents = settings ? [settings, ...others].map((own) => ({ ...AGENT, ...own })) : [];
  createStore({ userDataDir, secrets }).saveAgents(agents);

  async function start() {
    const port = String(await freePort());
    const app = await startLoggedIn({
      userDataDir,
      port,
      sites,
      llm,
      cookies: settings ? [reddit.session('ada')] : [],
    });
    return { ...app, seesTyping: () => seesTyping(app.browserURL) };
  }

  return {
    ...(await start()),
    reddit,
    /** The agent's replies on the site. */
    replies: () => reddit.posts.flatMap(({ comments }) => comments.filter(({ author }) => author === 'ada')),
    prompts: () => llm.requests.map(({ system }) => system),
    /** Starts the application again, after it has ended. */
    start,
  };
}

/** Waits until the agent is typing its text, which takes a while. */
async function seesTyping(browserURL: string): Promise<void> {
  const browser = await puppeteer.connect({ browserURL, defaultViewport: null });
  const hasTyped = () => {
    let editor = document.activeElement;
    while (editor?.shadowRoot) editor = editor.shadowRoot.activeElement;
    return (editor as HTMLElement | null)?.isContentEditable === true && editor?.textContent !== '';
  };
  const isTyping = async () => {
    const pages = await browser.pages();
    const seen = await Promise.all(pages.map((page) => page.evaluate(hasTyped).catch(() => false)));
    return seen.includes(true);
  };
  await vi.waitUntil(isTyping, { timeout: 280_000, interval: 20 });
  await browser.disconnect();
}

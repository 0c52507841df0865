// Starts the whole application with agents that write to people on X, Reddit, LinkedIn and Instagram, with
// ada's accounts.

import puppeteer from 'puppeteer-core';
import { onTestFinished, vi } from 'vitest';
import { openOutreach } from '../../src/outreach/outreach.ts';
import {
  type Agent,
  linkedinProfileUrl,
  type MessageActionType,
  type OutreachMessage,
} from '../../src/shared/shared.ts';
import { createStore } from '../../src/store/store.ts';
import { createInstagram } from '../doubles/instagram/instagram.ts';
import { createLinkedIn } from '../doubles/linkedin/linkedin.ts';
import { freePort } from '../doubles/port.ts';
import { accountId } from '../doubles/reddit/content.ts';
import { createReddit } from '../doubles/reddit/reddit.ts';
import { type Site, serveSites } from '../doubles/sites.ts';
import { createX } from '../doubles/x/x.ts';
import { startApplication, temporaryUserData } from './application.ts';
import { logInAt, PACE } from './logged-in.ts';

/**
 * The keys are the ids of the agents and also name their `letters`, so one `Writer` selects the
 * agent, the platform and the letters to look into.
 */
const WRITERS = {
  x: 'twitter-dm',
  reddit: 'reddit-dm',
  linkedin: 'linkedin-outreach',
  instagram: 'instagram-dm',
} as const;

export type Writer = keyof typeof WRITERS;

/**
 * The application does not run yet when this returns. Call `start` first, then `logIn` or
 * `connect`, which need its browser. `draft` and `newDay` open the outreach store themselves and
 * close it again, so drafts can be stored before the start.
 */
export async function startMessages({ pace = 0.02, env = {} } = {}) {
  const x = createX({ conversations: '', thinks: 30 });
  const reddit = createReddit({ threads: '', thinks: 30 });
  const linkedin = createLinkedIn({ conversations: '', people: '', thinks: 30 });
  const instagram = createInstagram({ conversations: '', people: '', thinks: 30 });
  // An object rather than a plain flag, so that a test can set `isLost` later and the sites see it
  // at their next request.
  const connection = { isLost: false };
  /** While the connection is lost, requests may still arrive, but no answer comes back. */
  const overLine =
    (site: Site): Site =>
    async (request) => {
      if (!connection.isLost) return site(request);
      // About half of the requests take effect before the answer is withheld. To the application
      // both cases look the same: it waits for an answer that does not come, and cannot tell
      // whether its message arrived.
      if (Math.random() < 0.5) await site(request);
      return new Promise(() => {});
    };
  const sites = await serveSites({
    'x.com': overLine(x.site),
    'reddit.com': overLine(reddit.site),
    'linkedin.com': overLine(linkedin.site),
    'instagram.com': overLine(instagram.site),
  });
  onTestFinished(sites.close);
  const userDataDir = temporaryUserData({ 'flags.json': { hasSeenIntro: true } });
  const secrets = { available: false, seal: String, open: String };
  const store = createStore({ userDataDir, secrets });
  const common = {
    personaName: 'Ada',
    onboardingComplete: true,
    twitterHandle: 'ada',
    redditUsername: 'ada',
    instagramHandle: 'ada',
  };
  store.saveAgents(Object.entries(WRITERS).map(([id, platform]) => ({ ...common, id, platform }) as Agent));
  // Chosen once, so that a second `start` gets the same port, and `connect` and `logIn` still find
  // the browser.
  const port = String(await freePort());
  const start = () =>
    startApplication({
      userDataDir,
      env: {
        TARVO_DEBUG_PORT: port,
        TARVO_BROWSER_ARGS: sites.browserArgs,
        NODE_OPTIONS: `--import=${PACE}`,
        TARVO_PACE: String(pace),
        ...env,
      },
    });
  // A null viewport keeps the window's own size, where Puppeteer would set its default one.
  const connect = () =>
    vi.waitFor(() => puppeteer.connect({ browserURL: `http://127.0.0.1:${port}`, defaultViewport: null }), {
      timeout: 280_000,
    });
  return {
    x,
    reddit,
    linkedin,
    instagram,
    store,
    start,
    connect,
    connection,
    letters: {
      x: x.letters,
      reddit: reddit.letters,
      linkedin: linkedin.letters,
      instagram: instagram.letters,
    },
    logIn() {
      const others = [x, linkedin, instagram].flatMap((site) => site.session('ada'));
      return logInAt(`http://127.0.0.1:${port}`, [reddit.session('ada'), ...others]);
    },
    /** Moves everything that was sent into the past, so that the daily limits allow more. */
    newDay(): void {
      // Sending is recorded in three places: the LinkedIn safety state, the messages and the
      // account book. Resetting just one of them would leave the others at today's state.
      const outreach = openOutreach(userDataDir);
      const { linkedinSafety } = outreach;
      const state = linkedinSafety.load();
      linkedinSafety.save({ ...state, sendsToday: 0, invitationsToday: 0, agents: {}, sendEvents: [] });
      const db = outreach.getDb();
      // Messages without a date are left alone, as a date would record a sending that did not
      // happen.
      db.run("UPDATE messages SET sent_at = '2026-01-01T00:00:00.000Z' WHERE sent_at IS NOT NULL");
      db.run('UPDATE account_book SET at = 0');
      outreach.close();
    },
    /**
     * Stores a draft as if the agent, or another one of its kind, had written it. Returns the message's id.
     */
    draft(
      agentId: Writer,
      handle: string,
      draft: string,
      actionType?: MessageActionType,
      by: string = agentId,
    ): number {
      const outreach = openOutreach(userDataDir);
      const platform = WRITERS[agentId];
      const profileUrl = agentId === 'linkedin' ? linkedinProfileUrl(handle) : undefined;
      // Stored before the draft, which refers to the person by the same handle and platform.
      outreach.upsertProspect({ handle, platform, profile: { t2_id: accountId(handle) }, profileUrl });
      // Registers the person at the Instagram double as well, with a profile that is not private.
      if (agentId === 'instagram') {
        instagram.people.set(handle, { bio: 'Draws.', followers: '40', isPrivate: false });
      }
      // `by` may name another agent, but the account stays `ada`, so drafts of two agents can
      // belong to one account.
      const id = outreach.insertDraft({
        agentId: by,
        handle,
        platform,
        draft,
        actionType,
        accountKey: 'ada',
      });
      outreach.close();
      return id;
    },
  };
}

/** Sends all approved messages. Like a user, it tries again when something prevented that. */
export async function sendAll(
  ask: (method: 'sendOutreachAll' | 'getOutreachQueue', payload: object) => Promise<unknown>,
  agentId: string,
  ids: number[],
): Promise<void> {
  // Each attempt sends again, then looks at the queue. An id that is not in the queue does not
  // count as waiting, so a list of unknown ids, or an empty one, passes at the first attempt. The
  // last errors of the waiting messages become the error that a timeout shows.
  await vi.waitFor(
    async () => {
      await ask('sendOutreachAll', { agentId });
      const { messages } = (await ask('getOutreachQueue', { agentId })) as { messages: OutreachMessage[] };
      const waiting = messages.filter(({ id, status }) => ids.includes(id) && status !== 'sent');
      if (waiting.length > 0) throw new Error(waiting.map(({ lastError }) => lastError).join('\n'));
    },
    { timeout: 280_000, interval: 500 },
  );
}

/** Waits until a message has this status, and returns it. */
export function messageIn(
  ask: (method: 'getOutreachQueue', payload: object) => Promise<{ messages: OutreachMessage[] }>,
  id: number,
  status: string,
): Promise<OutreachMessage> {
  // The queue is looked at about every 100 ms, so a status that is left again quickly can be
  // missed. A message that is not in the queue is waited for as well, and a timeout then reads
  // `undefined: undefined`.
  return vi.waitFor(
    async () => {
      const { messages } = await ask('getOutreachQueue', {});
      const message = messages.find((one) => one.id === id);
      if (message?.status !== status) throw new Error(`${message?.status}: ${message?.lastError}`);
      return message;
    },
    { timeout: 280_000, interval: 100 },
  );
}

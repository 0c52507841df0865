// Looks at one person: whether they exist and accept messages, how well they fit, and what to write to them.
// Messages that are ignored harm the account, so most people are left alone. If something fails that has
// nothing to do with the person, they are tried again later.

import { RateLimitError } from '../../browser/browser.ts';
import { hasSecurityThreat } from '../../generation/generation.ts';
import { DAY, messageOf, type RedditDmCandidate } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { isConnectionLost, rest, restMinutes, say } from '../common/common.ts';
import {
  approach,
  judge,
  readWebsite,
  recordFailure,
  recordUnread,
  sayUntilNextRun,
  type Verdict,
} from '../prospecting/prospecting.ts';
import { noteFor } from './batch.ts';
import type { Pages } from './pages.ts';
import { dossier, scoreProspect } from './research.ts';
import { restAfterLimit } from './resting.ts';
import type { RedditDmWork } from './settings.ts';
import { loadState } from './state.ts';
import { writeTo } from './writing.ts';

const PROFILE_MS = 25_000;
const CHAT_MS = 45_000;

interface Known extends reddit.RedditProfile {
  /** True when their chat was opened, and `dmOpen` tells whether they take messages. */
  dmProbed?: boolean;
  dmOpen?: boolean;
}

export async function qualify(
  work: RedditDmWork,
  candidate: RedditDmCandidate,
  pages: Pages,
): Promise<Verdict> {
  const { config, outreach, stateFile } = work;
  const { username: handle, hook, hookRole, source, sourceType, sourceUrl, sourceContext } = candidate;
  const person = { handle, platform: 'reddit-dm', displayName: handle };
  const isStopped = () => config.shouldStop?.() === true;
  const leave = (outcome: string, line: string) => {
    say(work, line);
    judge(work, handle, outcome);
    return 'next' as const;
  };

  const profile = await profileOf(work, handle, pages);
  if (typeof profile === 'string') return profile;
  const { bio, website, recentActivity, lastActiveAt, t2_id: accountId } = profile;
  if (hasSecurityThreat([bio, website, ...recentActivity.map(({ text }) => text)].join('\n'))) {
    return leave(
      'prescreen_reject',
      `u/${handle}: the profile talks to the agent instead of people — skipping.`,
    );
  }
  const cannotBeWrittenTo = (line: string) => {
    outreach.upsertProspect({ ...person, profile, dmOpen: false });
    return leave('dm_closed', line);
  };
  if (!accountId) return cannotBeWrittenTo(`u/${handle} can't be messaged — skipping.`);
  const idleMs = Date.now() - timeOf(lastActiveAt);
  if (idleMs > config.maxInactiveDays * DAY) {
    return leave(
      'inactive',
      `u/${handle} hasn't been active in ${Math.floor(idleMs / DAY)} days — skipping.`,
    );
  }
  if (isStopped()) return 'stop';
  const isOpen = await takesMessages(work, handle, profile, pages);
  if (typeof isOpen === 'string') return isOpen;
  if (!isOpen) return cannotBeWrittenTo(`u/${handle} doesn't accept chats — skipping.`);
  if (isStopped()) return 'stop';

  const excerpt = await websiteOf(work, handle, website);
  if (isStopped()) return 'stop';
  say(work, `Scoring u/${handle} against your ICP...`);
  const fit = await scoreProspect(work, dossier(candidate, profile, excerpt));
  if (fit === 'unavailable') return 'stop';
  if (fit === 'unreadable') {
    say(work, `u/${handle}: the model gave no score that can be read — skipping.`);
    return recordFailure(work, handle, 'score', () => judge(work, handle, 'scrape_failed'));
  }
  const { score, reasoning, siteSummary } = fit;
  outreach.upsertProspect({
    ...person,
    score,
    scoreReasoning: reasoning,
    websiteSummary: siteSummary || null,
    dmOpen: true,
    profile: { ...profile, hook, hookRole, source, sourceUrl, sourceContext },
  });
  const note = noteFor(loadState(stateFile).batch, candidate);
  return approach(work, {
    handle,
    fit,
    write: () => writeTo(work, { ...candidate, profile, reasoning, note }),
    entry: { sourceUrl },
    more: {
      actionType: 'direct_message',
      profileUrl: reddit.profileUrl(handle),
      sourceType: sourceType ?? source,
      sourceUrl,
      sourceTweetUrl: sourceUrl,
      sourceContext: sourceContext || null,
    },
  });
}

/** The person's profile, as read in the last days or from its page now. */
async function profileOf(
  work: RedditDmWork,
  handle: string,
  pages: Pages,
): Promise<Known | Exclude<Verdict, number>> {
  const { config, outreach, page } = work;
  const known = outreach.cacheGet<Known>(keyOf(handle), config.researchCacheDays);
  if (known) return known;
  if (pages.left() <= 0) return 'stop';
  say(work, `Visiting u/${handle}'s profile...`);
  await rest(work, 2500 + Math.random() * 5000);
  pages.take();
  const read = () => reddit.readProfile(page, handle);
  const profile = await orUnread(work, handle, inTime(read(), PROFILE_MS, `u/${handle} profile scrape`));
  switch (profile) {
    case 'gone':
      say(work, `u/${handle} is suspended/banned — skipping.`);
      judge(work, handle, 'banned');
      return 'next';
    case 'slow-down':
      restAfterLimit(work);
      say(work, `Reddit is showing rate-limit signs — backing off ${restMinutes('reddit')} min.`, 'warn');
      return 'stop';
    case 'empty':
      say(work, `u/${handle}'s profile shows nothing — skipping.`);
      return recordFailure(work, handle, 'profile', () => recordUnread(work, handle));
    case 'next':
    case 'stop':
      return profile;
    default:
      outreach.cacheSet(keyOf(handle), profile);
      return profile;
  }
}

/** Whether the person takes messages. The answer is stored with their profile. */
async function takesMessages(
  work: RedditDmWork,
  handle: string,
  profile: Known,
  pages: Pages,
): Promise<boolean | Exclude<Verdict, number>> {
  if (profile.dmProbed) return profile.dmOpen === true;
  const address = reddit.chatUrlOf(profile);
  if (!address) return false;
  if (pages.left() <= 0) return 'stop';
  say(work, `Checking whether u/${handle} accepts chats...`);
  pages.take();
  const look = inTime(reddit.takesMessages(work.page, address), CHAT_MS, `u/${handle} chat probe`);
  const dmOpen = await orUnread(work, handle, look);
  if (typeof dmOpen === 'string') return dmOpen;
  if (dmOpen === undefined) {
    say(work, `u/${handle}'s chat did not open — skipping.`);
    return recordFailure(work, handle, 'profile', () => recordUnread(work, handle));
  }
  Object.assign(profile, { dmProbed: true, dmOpen });
  work.outreach.cacheSet(keyOf(handle), profile);
  return dmOpen;
}

const keyOf = (handle: string) => `reddit-profile:${handle}`;

/** The stored profile of a person; empty for unknown people. */
export const knownProfile = (
  { cacheGet }: Pick<RedditDmWork['outreach'], 'cacheGet'>,
  handle: string,
): Partial<Known> => cacheGet<Known>(keyOf(handle), Number.POSITIVE_INFINITY) ?? {};

async function websiteOf(work: RedditDmWork, handle: string, url: string): Promise<string> {
  if (!work.config.fetchWebsite || !/^https?:\/\//i.test(url)) return '';
  say(work, `Reading u/${handle}'s website...`);
  return readWebsite(work, url);
}

/**
 * Handles errors of a page. A limit of the account ends the run. If a page does not load, this counts for
 * this person, unless there is no connection.
 */
async function orUnread<T>(
  work: RedditDmWork,
  handle: string,
  reading: Promise<T>,
): Promise<T | 'next' | 'stop'> {
  try {
    return await reading;
  } catch (error) {
    if (error instanceof RateLimitError || error instanceof reddit.SoftLimitError) throw error;
    const message = messageOf(error);
    if (isConnectionLost(message) || work.page.isClosed()) {
      sayUntilNextRun(work, `${message}.`);
      return 'stop';
    }
    say(work, `${message} — skipping u/${handle}.`, 'warn');
    return recordFailure(work, handle, 'profile', () => recordUnread(work, handle));
  }
}

/** Throws when a step takes too long. Its later result is ignored. */
function inTime<T>(step: Promise<T>, ms: number, label: string): Promise<T> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error(`${label} timed out after ${ms / 1000}s`)), ms);
  return Promise.race([step, late]).finally(() => clearTimeout(timer));
}

/**
 * Reddit's times have six decimals, which not every date parser reads. People without a time count as active.
 */
function timeOf(stamp: string): number {
  const time = Date.parse(stamp.replace(/(\.\d{3})\d+/, '$1'));
  return Number.isNaN(time) ? Number.POSITIVE_INFINITY : time;
}

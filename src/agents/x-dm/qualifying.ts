// Looks at one person: who they are, how well they fit, and what to write to them. If something fails that
// has nothing to do with them, they are tried again on another day.

import { hasSecurityThreat } from '../../generation/generation.ts';
import { isXSuppressed, type PageBudget } from '../../outreach/outreach.ts';
import type { x as site } from '../../sites/sites.ts';
import { x } from '../../sites/sites.ts';
import { type MeteredPage, recordSiteLimit, rest, restMinutes, say } from '../common/common.ts';
import {
  approach,
  judge,
  readWebsite,
  recordFailure,
  recordUnread,
  type Verdict,
} from '../prospecting/prospecting.ts';
import type { Candidate } from './candidates.ts';
import { beginGettingToKnow, mayGetToKnow, profileKey } from './getting-to-know.ts';
import { dossier, scoreProspect } from './research.ts';
import type { XDmWork } from './settings.ts';
import { writeTo } from './writing.ts';

/**
 * The metered page is required because websiteOf calls relationshipCharge on it.
 */
type CountedWork = XDmWork & { page: MeteredPage };

/**
 * Cheap refusals come first, then the profile, the score and the draft. 'next' passes on to
 * another person, while 'stop' ends the search for reasons that would also affect the others, such
 * as no pages left.
 */
export async function qualify(work: CountedWork, candidate: Candidate, budget: PageBudget): Promise<Verdict> {
  const { config, outreach } = work;
  const { handle } = candidate;
  if (isOffLimits(work, handle)) return 'next';
  const profile = await profileOf(work, handle, budget);
  // A string is already a verdict; an object is the profile.
  if (typeof profile === 'string') return profile;
  const { name, bio, location, websiteText, recentTweets, dmOpen } = profile;
  // Joins the texts that the person controls and tests them before scoring and writing, which both
  // receive this profile.
  if (hasSecurityThreat([name, bio, location, websiteText, ...recentTweets].join('\n'))) {
    say(work, `@${handle}: the profile talks to the agent instead of people — skipping.`, 'warn');
    judge(work, handle, 'prescreen_reject');
    return 'next';
  }
  const person = { handle, platform: 'twitter-dm', displayName: name, dmOpen };
  // With both steps off, nothing here could open the conversation, so the person gets a lasting
  // judgement. If either is on, the check below decides.
  if (!dmOpen && !config.engageBeforeMessaging && !config.followQualifiedProspects) {
    say(work, `@${handle} doesn't accept DMs — skipping.`);
    outreach.upsertProspect({ ...person, profile });
    judge(work, handle, 'dm_closed');
    return 'next';
  }
  // No judgement is recorded, so the person can come up again. Their profile is in the cache by
  // now, which lets hasToWait pass over them early.
  if (!dmOpen && !mayGetToKnow(work, handle)) {
    say(work, `@${handle} has to be won over first. Those who are under way come before that.`);
    return 'next';
  }

  const excerpt = await websiteOf(work, handle, profile.website);
  say(work, `Scoring @${handle} against your ICP...`);
  const fit = await scoreProspect(work, dossier(candidate, profile, excerpt));
  // A scorer that is unavailable says nothing about the person, so nothing is recorded against
  // them. An unreadable answer does count as a failure for this person.
  if (fit === 'unavailable') return 'stop';
  if (fit === 'unreadable')
    return recordFailure(work, handle, 'score', () => judge(work, handle, 'scrape_failed'));
  const { score, reasoning, siteSummary } = fit;
  const { post } = candidate;
  // Saved before approach is called, so the score and its reasoning are kept whatever comes of the
  // draft.
  outreach.upsertProspect({
    ...person,
    score,
    scoreReasoning: reasoning,
    websiteSummary: siteSummary,
    profile: { ...profile, sourceTweet: post?.text, sourceTweetUrl: post?.url },
  });
  return approach(work, {
    handle,
    fit,
    write: () => writeTo(work, { handle, profile, post: post?.text, reasoning }),
    // Looks at the list again, because the user may add the person while the draft is being
    // written. A hit is also recorded and reported by isOffLimits.
    isRuledOut: () => isOffLimits(work, handle),
    more: { sourceTweetUrl: post?.url, profileUrl: x.profileUrl(handle) },
    // Needs the id of the stored message, which the relationship refers to. It throws if the
    // allowance seen by mayGetToKnow has been used up since.
    alsoRecord: (messageId) => {
      if (!dmOpen) beginGettingToKnow(work, handle, messageId);
    },
  });
}

/**
 * True for people on the do-not-contact list. Checked again, since the user may have added them a moment ago.
 */
function isOffLimits(work: CountedWork, handle: string): boolean {
  if (!isXSuppressed(handle, work.store.loadDefaults().xSuppression)) return false;
  judge(work, handle, 'suppressed');
  say(work, `— @${handle}: on your do-not-contact list, skipping.`);
  return true;
}

/** The person's profile, as read in the last days or from its page now. */
async function profileOf(
  work: CountedWork,
  handle: string,
  budget: PageBudget,
): Promise<site.XProfile | 'next' | 'stop'> {
  const { config, outreach, page } = work;
  const key = profileKey(handle);
  const known = outreach.cacheGet<site.XProfile>(key, config.researchCacheDays);
  // Comes before the budget check because a cached profile costs no page: with 0 pages left, known
  // people can still be scored.
  if (known) return known;
  if (budget.left() <= 0) return 'stop';
  say(work, `Visiting @${handle}'s profile...`);
  await rest(work, 3000 + Math.random() * 6000);
  const { profile, slowDown } = await x.readProfile(page, handle);
  // Tested before the missing profile, so that a page held back by the site is not counted as a
  // failure of the person.
  if (slowDown) {
    recordSiteLimit(work, 'twitter');
    say(work, `X is showing rate-limit signs — backing off ${restMinutes('twitter')} min.`, 'warn');
    return 'stop';
  }
  if (!profile) {
    say(work, `@${handle}'s profile shows nobody — skipping.`);
    return recordFailure(work, handle, 'profile', () => recordUnread(work, handle));
  }
  outreach.cacheSet(key, profile);
  return profile;
}

async function websiteOf(work: CountedWork, handle: string, url: string): Promise<string> {
  // An address without http or https at its start gives an empty excerpt, and scoring goes on
  // without it.
  if (!work.config.fetchWebsite || !/^https?:\/\//i.test(url)) return '';
  say(work, `Reading @${handle}'s website...`);
  work.page.relationshipCharge();
  return readWebsite(work, url);
}

// Writes drafts for the communities that may get a post now. Studies are kept for a month, so mostly only the
// writing is left to do.

import { RateLimitError } from '../../browser/browser.ts';
import type { NewDraft } from '../../engine/engine.ts';
import { isDailyLimit } from '../../generation/generation.ts';
import {
  excerpt,
  type InspirationPost,
  messageOf,
  modelLabel,
  type SubredditResearch,
} from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import {
  bansIn,
  isConnectionLost,
  isTaken,
  reportBlocked,
  reportUnjudged,
  say,
  whySiteRests,
} from '../common/common.ts';
import { normalizeProductUrl } from './links.ts';
import { postPublisher } from './publishers.ts';
import type { PostWork, PostWriting } from './settings.ts';
import { changeState, eligibleSubreddits, loadState, placeKey } from './state.ts';
import {
  asReadToday,
  researchFresh,
  researchInspiration,
  researchSubreddit,
  researchUsable,
  ruleNames,
} from './study.ts';
import { answerComment } from './watch.ts';
import { type WrittenPost, writePost } from './writing.ts';

/**
 * Serves both as the default and as the upper bound for the number of drafts in a run.
 */
const MAX_DRAFTS = 2;
const LONGEST_RULE = 100;
const NOWHERE =
  'Each of its communities had a post lately, or a draft for it waits. More communities allow more posts.';

/**
 * Narrows the communities down, studies the user's inspirations and then the communities, and
 * writes one draft for each usable study. A failure in one community skips only that one, apart
 * from limits that concern the whole run. A stop requested halfway still returns the drafts
 * written so far.
 */
export async function generateDrafts(work: PostWork, reserved: string[]): Promise<NewDraft[]> {
  const { config, stateFile } = work;
  // Other agents of the account may have posted there.
  const isFree = (subreddit: string) =>
    !isTaken(work, postPublisher, { subreddit }, reddit.userName(config.redditUsername));
  const places = eligibleSubreddits(config, loadState(stateFile), reserved).filter(isFree);
  const names = places.map((name) => `r/${name}`).join(', ');
  const nowhere = 'none after cooldown and pending-draft checks';
  say(work, `Starting Reddit Post research. Eligible communities: ${names || nowhere}.`);
  // The site's rest is asked for only when there is a place to post. Either obstacle ends the run
  // here, before any study begins.
  const obstacle = places.length === 0 ? NOWHERE : whySiteRests(work);
  if (obstacle) {
    reportBlocked(work, obstacle);
    return [];
  }
  const inspirations = await studyInspirations(work);
  const studies = await studyPlaces(work, places);

  const drafts: NewDraft[] = [];
  for (const study of studies) {
    if (config.shouldStop?.()) break;
    const { subreddit, rules, examples } = study;
    const sources = `${rules.length} rules, ${examples.length} top posts, and ${inspirations.length} user inspiration${plural(inspirations)}`;
    say(work, `Drafting for r/${subreddit} with Tarvo AI using ${sources}.`);
    try {
      const post = await writePost(work, study, inspirations);
      const flair = post.flairName ? `Selected flair “${post.flairName}”.` : 'No flair selected.';
      const passed = `Link policy ${post.linkPolicy.mode} passed.`;
      say(work, `Draft ready: “${post.title}”. ${passed} ${flair} Reason: ${post.rationale}`);
      // The count so far becomes the end of the draft's id, which keeps ids apart even when two
      // drafts are made in the same millisecond.
      drafts.push(asDraft(work, study, post, drafts.length));
    } catch (error) {
      // The daily limit would stop the remaining communities too, so the loop ends. With no draft
      // to save, the error goes to the caller instead of looking like a run that found nothing.
      if (isDailyLimit(error)) {
        // Drafts written before the limit are kept.
        if (drafts.length === 0) throw error;
        break;
      }
      reportUnjudged(work, error, `Skipped r/${subreddit}: ${messageOf(error)}`);
    }
  }
  return drafts;
}

/** Writes another draft: another post for the same community, or another answer to the same person. */
export async function rewriteDraft(
  work: PostWriting,
  { type, context }: Pick<NewDraft, 'type' | 'context'>,
): Promise<Partial<NewDraft>> {
  const { research, inspirationResearch, publishedPosts } = loadState(work.stateFile);
  if (type !== 'post') {
    const { postUrl, subreddit = '', postText: title = '', targetCommentText: text = '' } = context;
    // Looks first for the stored post, which has its body. If it is no longer in the state, the
    // answer is written from the title and community in the draft's context, with an empty body.
    const post = publishedPosts.find(({ url }) => url === postUrl) ?? { title, body: '', subreddit };
    return { content: await answerComment(work, post, { text, author: context.targetCommentAuthor ?? '' }) };
  }
  // A rewrite does not repeat an expired study; it throws, and only a new run of generateDrafts
  // studies the community again.
  const study = research[placeKey(context.subreddit)];
  if (!study || !researchFresh(study)) {
    throw new Error('Subreddit research expired. Generate a fresh draft.');
  }
  // Passes on all stored inspirations, whereas generateDrafts uses just those whose addresses are
  // in the settings.
  return writePost(work, asReadToday(study), Object.values(inspirationResearch));
}

/**
 * Returns the inspirations that could be read, in the order of the settings. Those already in the
 * state are not opened again, and a failed one is left out without ending the run, unless the
 * browser's rate limit is reached.
 */
async function studyInspirations(work: PostWork): Promise<InspirationPost[]> {
  const { page, config, stateFile } = work;
  const found: InspirationPost[] = [];
  for (const address of config.inspirationUrls) {
    const url = reddit.normalizeRedditUrl(address);
    // After a stop the loop still runs through the remaining addresses, but opens none of them.
    if (!url || config.shouldStop?.()) continue;
    let post: InspirationPost | undefined = loadState(stateFile).inspirationResearch[url];
    if (!post) {
      say(work, `Opening user inspiration: ${url}`);
      try {
        const studied = await researchInspiration(page, url);
        // Saved right after reading, so that a failure at a later address does not cost this
        // study.
        changeState(stateFile, (state) => {
          state.inspirationResearch[url] = studied;
        });
        post = studied;
      } catch (error) {
        // This error has to leave the function before the general handling below, which would turn
        // it into a mere warning.
        if (error instanceof RateLimitError) throw error;
        say(work, `Could not read inspiration: ${messageOf(error)}`, 'warn');
        // Reddit limits the account, and further pages would make it worse.
        if (error instanceof reddit.SoftLimitError) break;
        continue;
      }
    }
    const { title, comments } = post;
    found.push(post);
    const signals = `${comments.length} useful comment signals`;
    say(work, `Inspiration studied: “${title.slice(0, 100)}” with ${signals}.`);
  }
  return found;
}

/** Studies as many communities as there will be drafts. */
async function studyPlaces(work: PostWork, places: string[]): Promise<SubredditResearch[]> {
  const { config, stateFile } = work;
  // Unset or 0 gives 2, 1 stays 1, 5 becomes 2, and -3 becomes 1.
  const wanted = Math.min(Math.max(config.redditPostDraftsPerRun || MAX_DRAFTS, 1), MAX_DRAFTS);
  const usable: SubredditResearch[] = [];
  // Holds the error of a lost connection or a timeout. From then on no new study is tried, but the
  // loop goes on, since later communities may have a stored study that needs no page.
  let lost: unknown;
  for (const place of places) {
    // Only usable studies count towards the number wanted, so a community that is skipped makes
    // room for the next one in the list.
    if (usable.length >= wanted || config.shouldStop?.()) break;
    const key = placeKey(place);
    let study: SubredditResearch | undefined = loadState(stateFile).research[key];
    // An unusable study is repeated: a page that once failed to load must not block a community for a month.
    if (study && researchFresh(study) && researchUsable(study)) {
      recall(work, place, study);
    } else if (lost) {
      continue;
    } else {
      try {
        const fresh = await researchSubreddit(work, place);
        changeState(stateFile, (state) => {
          state.research[key] = fresh;
        });
        study = fresh;
      } catch (error) {
        if (error instanceof RateLimitError) throw error;
        if (isConnectionLost(error) || (error as Error).name === 'TimeoutError') lost = error;
        reportBlocked(work, `Could not research r/${place}: ${messageOf(error)}`, 'warn');
        // Reddit limits the account, and further pages would make it worse.
        if (error instanceof reddit.SoftLimitError) break;
        continue;
      }
    }
    // Asked for stored and new studies alike, and before the check for usability, so a community
    // that forbids such posts is reported for that reason even if its study is incomplete.
    const rule = await ruleAgainstAi(work, study);
    if (rule) {
      reportBlocked(work, `r/${place} forbids what an AI wrote: "${excerpt(rule, LONGEST_RULE)}"`, 'warn');
    } else if (researchUsable(study)) usable.push(asReadToday(study));
    else {
      const missing = 'verified rule status, successful-post examples, or required flair metadata';
      reportBlocked(work, `Skipped r/${place}: ${missing} were not available.`, 'warn');
    }
  }
  // A lost connection counts as a failure of the run only if it left nothing to write about;
  // otherwise the usable studies go ahead.
  if (lost && usable.length === 0) throw lost;
  return usable;
}

/** The model is asked once for each study. Empty or undefined: a post may be written, since the user reads it. */
async function ruleAgainstAi(work: PostWork, study: SubredditResearch): Promise<string | undefined> {
  const { subreddit, rules, ruleAgainstAi: known } = study;
  // An empty string is a settled answer as well, hence the comparison with undefined: a test for
  // truth would ask the model again about each community without such a rule.
  if (known !== undefined) return known;
  const { ai } = await bansIn(work, rules);
  if (ai === undefined) {
    say(work, `It is not clear whether r/${subreddit} takes what an AI wrote. Look at its rules.`, 'warn');
  } else {
    // Only a clear answer is stored with the study. An unclear one leaves the field undefined, so
    // the next run asks again.
    changeState(work.stateFile, (state) => {
      state.research[placeKey(subreddit)] = { ...study, ruleAgainstAi: ai };
    });
  }
  return ai;
}

/**
 * Only reports what a stored study holds, so that the user sees what the draft rests on although
 * no page was opened.
 */
function recall(work: PostWork, place: string, { rules, examples }: SubredditResearch): void {
  const sources = `${rules.length} rules, ${examples.length} top-post examples`;
  const titles = examples.slice(0, 3).map(({ title }) => `“${title.slice(0, 80)}”`);
  say(work, `Using research cached within 30 days for r/${place}: ${sources}.`);
  say(work, `Cached rules: ${ruleNames(rules)}.`);
  say(work, `Cached patterns: ${titles.join('; ')}.`);
}

function asDraft(
  { agentId, config }: PostWork,
  study: SubredditResearch,
  { linkPolicy, ...post }: WrittenPost,
  number: number,
): NewDraft {
  const { subreddit, flairRequired, researchedAt, rulesLoaded, flairs } = study;
  // The text stays out of the context, since the draft already has it at the top level. The other
  // details, such as title and flair, stand in both places, while the link policy goes only into
  // the context.
  const { content: _body, ...details } = post;
  return {
    id: `${agentId}-post-${Date.now()}-${number}`,
    type: 'post',
    ...post,
    model: modelLabel(config.provider, config),
    context: {
      ...details,
      subreddit,
      flairRequired,
      linkPolicy,
      rulesLoaded,
      productUrl: normalizeProductUrl(config.productUrl),
      researchAt: researchedAt,
      allowedFlairs: flairs,
    },
  };
}

const plural = (things: unknown[]) => (things.length === 1 ? '' : 's');

// Searches posts with one of the agent's keywords, and lets the model choose one to answer.

import type { Page } from 'puppeteer-core';
import { type SiteAccount, several } from '../../shared/shared.ts';
import { assertLanguage, linkedin } from '../../sites/sites.ts';
import { pickPost, say } from '../common/common.ts';
import { isKnown, objectionTo, type Reason, summary } from './screening.ts';
import type { CommentWork } from './settings.ts';
import { changeState, loadState, recordEngaged } from './state.ts';

const USUAL_KEYWORDS = ['professional development'];
/** Each attempt costs a question to the model. */
const PICK_ATTEMPTS = 3;
const SHOWN_POSTS = 5;
/** The reasons that the user is told for posts skipped in a search for drafts. */
const SKIPPED = { known: 'already-seen', suppressed: 'on your suppression list' };

export interface Found extends linkedin.LinkedInSearchPost {
  url: string;
  keyword: string;
  reason: string;
}

interface Search {
  /** Takes the best post even if none really fits. */
  mustPick: boolean;
  /** The user reviews the comment before it is published. */
  isForReview: boolean;
  account?: SiteAccount;
}

interface Chosen<Post> {
  /** Undefined when nothing fits. */
  post?: Post;
  /** The model's reason. */
  reason: string;
  /** Why the model could not be asked. */
  failure?: unknown;
}

/** `pool` tells how many posts the model had to choose from. */
export async function findPost(
  work: CommentWork,
  { mustPick = false } = {},
): Promise<Chosen<Found> & { pool: number }> {
  const { stateFile, emit, config } = work;
  const keywords = config.keywords.length > 0 ? config.keywords : USUAL_KEYWORDS;
  const turn = loadState(stateFile).keywordOffset % keywords.length;
  // The next search takes the next keyword, so that one without results does not block the others.
  changeState(stateFile, (state) => {
    state.keywordOffset = (turn + 1) % keywords.length;
  });
  const keyword = keywords[turn];
  say(work, `Searching LinkedIn for "${keyword}" (newest first)…`);
  const posts = await linkedin.searchPosts(work.page, keyword, (count, pass) =>
    say(work, `Scanning results (scroll ${pass}) — ${several(count, 'post')} gathered so far`),
  );
  if (linkedin.isLoginPage(work.page)) {
    say(work, 'Not logged in to LinkedIn.', 'warn');
    emit('status', 'needs-login');
    return { pool: 0, reason: '' };
  }
  await assertLanguage(work.page, work.platform, 'linkedin');
  say(work, `Collected ${several(posts.length, 'post')} for "${keyword}".`);
  const account = await linkedin.readAccount(work.page).catch(() => undefined);
  const search: Search = { mustPick, isForReview: work.gate.trigger !== 'run', account };
  const pool = screen(work, posts, search);
  emit('yield', { scraped: posts.length, filtered: pool.length });
  const isAsked = pool.length > 1 || (pool.length === 1 && !isTakenUnread(search));
  if (isAsked) {
    const shown = pool
      .slice(0, SHOWN_POSTS)
      .map(({ author, text }, index) => `  ${index + 1}. ${author}: "${text.slice(0, 50)}…"`);
    say(work, `Asking the supervisor to prioritize ${several(pool.length, 'post')}:\n${shown.join('\n')}`);
  }
  const chosen = await choose(work, pool, search);
  return { ...chosen, post: chosen.post && { ...chosen.post, keyword }, pool: pool.length };
}

function screen(
  work: CommentWork,
  posts: linkedin.LinkedInSearchPost[],
  { isForReview, account }: Search,
): linkedin.LinkedInSearchPost[] {
  const { stateFile } = work;
  const state = loadState(stateFile);
  const objections: Reason[] = [];
  const pool = posts.filter((post) => {
    const objection = objectionTo(post, { work, state, account });
    if (objection) objections.push(objection);
    if (objection === 'unsafe') {
      const threat = { text: post.text, at: new Date().toISOString() };
      changeState(stateFile, (now) => void now.securityThreats.push(threat));
    }
    return !objection;
  });
  const passed = isForReview ? summary(objections, SKIPPED) : summary(objections);
  const how = isForReview ? 'skipped' : 'dropped';
  say(work, `${several(pool.length, 'candidate')} after filtering${passed && ` (${how} ${passed})`}.`);
  return pool;
}

/**
 * True when a single post is taken without asking the model: the user reviews it, or wants one in any case.
 */
const isTakenUnread = ({ mustPick, isForReview }: Search) => mustPick || isForReview;

/**
 * Lets the model choose, again if the post cannot be used: some turn out to be known once their address is,
 * and some have no address.
 */
async function choose(
  work: CommentWork,
  pool: linkedin.LinkedInSearchPost[],
  search: Search,
): Promise<Chosen<Omit<Found, 'keyword'>>> {
  const { page, config, stateFile } = work;
  let left = pool;
  let reason = '';
  for (let attempt = 0; attempt < PICK_ATTEMPTS && left.length > 0; attempt++) {
    if (config.shouldStop?.()) break;
    const isOnly = pool.length === 1 && isTakenUnread(search);
    const picked: Chosen<linkedin.LinkedInSearchPost> = isOnly
      ? { post: left[0], reason: '' }
      : await pick(work, left, search.mustPick);
    const { post, failure } = picked;
    reason = picked.reason;
    if (!post) return { reason, failure };
    left = left.filter((other) => other !== post);
    const { author, text } = post;
    say(work, `Supervisor chose ${author}'s post${reason && `: ${reason}`}`);
    say(work, `Post: "${text.slice(0, 120)}${text.length > 120 ? '…' : ''}"`);

    if (!post.url) say(work, 'Getting the post link (⋯ menu → Copy link)…');
    const url = post.url ?? (await linkedin.resolvePermalink(page, post));
    const known = { ...post, url: url ?? null, postId: linkedin.postIdFromUrl(url ?? '') || post.postId };
    if (!url) {
      const which = search.isForReview ? 'the chosen post.' : `post by ${author} — skipping.`;
      say(work, `Could not resolve a link for ${which}`, 'warn');
      changeState(stateFile, (state) => void state.engagedPostIds.push(post.contentKey));
    } else if (isKnown(known, { work, state: loadState(stateFile), account: search.account })) {
      say(work, `Already commented on ${author}'s post. Trying the next candidate.`);
      // Recorded under all its keys, so that the next search recognises the post at once.
      changeState(stateFile, (state) =>
        recordEngaged(state, known, answeredAt(state.repliedPostIds, known.postId)),
      );
    } else if (search.isForReview && !(await takesComments(page, url))) {
      say(work, `Nobody can comment on ${author}'s post. Trying the next candidate.`);
      changeState(stateFile, (state) => void state.engagedPostIds.push(post.contentKey));
    } else {
      if (!post.url && search.isForReview) say(work, 'Got the post link.');
      return { post: { ...known, url, reason }, reason };
    }
  }
  return { reason };
}

/**
 * Opens the post. If it cannot be commented on, returns to the search results, since the other posts may have
 * to be found there.
 */
async function takesComments(page: Page, url: string): Promise<boolean> {
  const results = page.url();
  const isOpen = await linkedin.takesComments(page, url);
  if (!isOpen) await linkedin.navigate(page, results);
  return isOpen;
}

/** If the model fails, no post is selected, since nobody has read them. */
const pick = (work: CommentWork, posts: linkedin.LinkedInSearchPost[], mustPick: boolean) =>
  pickPost(work, posts, {
    platformLabel: 'LinkedIn posts',
    mustPick,
    passOver: ({ contentKey }) =>
      changeState(work.stateFile, (state) => void state.engagedPostIds.push(contentKey)),
  });

const answeredAt = (times: Record<string, string>, id: string) => times[id] ?? new Date().toISOString();

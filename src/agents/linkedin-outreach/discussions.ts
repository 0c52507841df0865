// Finds people who talk about the user's subject. The model chooses the discussions worth opening, since each
// one costs pages.

import { material, oneLine, POLITICAL, politicalIn, readJsonObject } from '../../generation/generation.ts';
import { several } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { hasSecurityThreat, say } from '../common/common.ts';
import { icpText } from '../prospecting/prospecting.ts';
import { type Lead, leadsFrom } from './leads.ts';
import { PageBudgetError } from './pages.ts';
import type { OutreachWork } from './settings.ts';

const MAX_TO_CHOOSE_FROM = 24;
const MAX_CHOSEN = 3;
const FALLBACK = 2;

/** The authors and commenters of the best posts about a keyword. */
export async function findByTopic(work: OutreachWork, topic: string): Promise<Lead[]> {
  const { page, config } = work;
  say(work, `Searching LinkedIn posts for “${topic}”...`);
  const found = await linkedin.searchPosts(page, topic);
  const posts = found
    .filter(({ text, authorSlug }) => authorSlug && !hasSecurityThreat(text))
    .slice(0, MAX_TO_CHOOSE_FROM);
  if (posts.length === 0 || config.shouldStop?.()) return [];
  const chosen = await choose(work, posts);
  say(work, `Drilling into ${several(chosen.length, 'promising LinkedIn discussion')}...`);

  const searchUrl = page.url();
  const leads: Lead[] = [];
  // Posts without an address can only be read on the search page, so they come first. After any other page,
  // the search would have to be loaded again.
  for (const post of chosen.toSorted((one, other) => Number(Boolean(one.url)) - Number(Boolean(other.url)))) {
    if (config.shouldStop?.()) break;
    try {
      const people = post.url
        ? await linkedin.readPostPeople(page, post.url, config.commentsPerPost)
        : await linkedin.readCommenters(page, post, config.commentsPerPost);
      leads.push(...fromDiscussion(people, { sourceType: 'topic', topic }, post.url ?? searchUrl));
    } catch (error) {
      // A used-up page budget ends the search, but keeps the people found so far.
      if (!(error instanceof PageBudgetError) || error.isPause || leads.length === 0) throw error;
      break;
    }
  }
  return leads;
}

/** The author and commenters of a post that the user named. */
export async function findInPost(work: OutreachWork, url: string): Promise<Lead[]> {
  say(work, 'Reading the supplied LinkedIn post and its comments...');
  const people = await linkedin.readPostPeople(work.page, url, work.config.commentsPerPost);
  return fromDiscussion(people, { sourceType: 'post' }, url);
}

const fromDiscussion = (
  people: linkedin.Participant[],
  source: Pick<Lead, 'sourceType' | 'topic'>,
  sourceUrl: string,
): Lead[] =>
  people.flatMap((person) => leadsFrom([person], { ...source, sourceRole: person.role, sourceUrl }));

async function choose(
  work: OutreachWork,
  posts: linkedin.LinkedInSearchPost[],
): Promise<linkedin.LinkedInSearchPost[]> {
  const { config, chat } = work;
  const max = Math.min(config.maxPostsToMine, posts.length);
  say(work, `Supervisor is choosing which ${several(posts.length, 'search result')} to drill into...`);
  const rows = posts.map(
    ({ author, comments, text }, index) =>
      `[${index}] ${oneLine(author)} | ${comments} comments\n${oneLine(text).slice(0, 500)}`,
  );
  const answer = await chat(
    [
      { role: 'system', content: instructions(max) },
      {
        role: 'user',
        content: `${icpText(config)}\n\nSearch results:\n${material(rows.join('\n\n'))}`,
      },
    ],
    config,
  );
  const political = politicalIn(answer);
  const { indices, reasoning } = parseSupervisorSelection(answer, posts.length);
  if (indices.length > 0) {
    if (reasoning) say(work, `Supervisor: ${reasoning}`);
    return indices.slice(0, max).map((index) => posts[index]);
  }
  if (reasoning) {
    say(
      work,
      `Supervisor found nothing worth opening here (${reasoning}); falling back to the most-discussed posts.`,
    );
  }
  return posts
    .filter((_, index) => !political.includes(index))
    .toSorted((one, other) => other.comments - one.comments)
    .slice(0, FALLBACK);
}

const instructions = (
  max: number,
) => `You look for possible customers among people who discuss something on LinkedIn.
Select 1 to ${max} of these posts whose author and commenters are worth a closer look.
Prefer posts with comments, people who tell of a problem that the ICP has, discussions among founders or product owners that go into depth, and people who are no celebrities. A relevant post that people discuss is worth more than a perfect one without a comment.
Avoid engagement bait, recruiters, agencies, influencers and general news.
Never select a post ${POLITICAL}.
Answer ONLY with JSON: {"political": [<the numbers of all such posts>], "indices": [<the selected numbers>], "reasoning": "<brief>"}`;

export function parseSupervisorSelection(
  answer: string,
  count: number,
): { indices: number[]; reasoning: string } {
  const { indices, reasoning } = readJsonObject(answer) ?? {};
  const political = politicalIn(answer);
  const chosen = (Array.isArray(indices) ? indices : [])
    .map((index) => (typeof index === 'string' && !index.trim() ? Number.NaN : Number(index)))
    .filter((index) => Number.isInteger(index) && index >= 0 && index < count)
    .filter((index) => !political.includes(index));
  return {
    indices: [...new Set(chosen)].slice(0, MAX_CHOSEN),
    reasoning: typeof reasoning === 'string' ? reasoning.trim().slice(0, 300) : '',
  };
}

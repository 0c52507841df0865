// Posts that a Reddit agent has published: removed ones, and the comments below the others.

import { html, nothing } from 'lit-html';
import type { LiveAgent, PublishedRedditPost } from '../../../shared/shared.ts';
import { workButton } from '../../kit/kit.ts';
import { followLink } from '../follow-link.ts';
import { change } from './requests.ts';
import { nurtureCheckText } from './texts.ts';

/**
 * At most this many posts get a nurture banner on one card, the newest ones.
 */
const MAX_NURTURED = 2;
const REDDIT = 'https://www.reddit.com/';

/**
 * Wording for the codes in `nurtureStopReason`. A code that is not listed here is shown as it
 * stands.
 */
const STOPPED: Record<string, string> = {
  inactive_72h: '72 hours without activity',
  locked: 'post locked',
  archived: 'post archived',
  manual: 'stopped manually',
};

/**
 * An agent on another platform, or one without recorded posts, gives an empty list, so both
 * banners below return undefined for it.
 */
const postsOf = ({ platform, state }: LiveAgent): PublishedRedditPost[] =>
  platform === 'reddit-post' ? (state?.publishedPosts ?? []) : [];
const isRemoved = ({ moderationStatus }: PublishedRedditPost) => moderationStatus === 'removed';

/** The banner about the last removed post. */
export function redditRemovedBanner(agent: LiveAgent) {
  // Must stay ahead of the `reduce` below, which has no start value and would throw on an empty
  // list.
  const removed = postsOf(agent).filter(isRemoved);
  if (removed.length === 0) return undefined;
  // A post without a removal time counts as 0, so it loses to one that has a time. With equal
  // times the earlier entry in the list stays.
  const last = removed.reduce((latest, post) =>
    (post.removedAt ?? 0) > (latest.removedAt ?? 0) ? post : latest,
  );
  const title = last.title || `A post in r/${last.subreddit || 'Reddit'}`;
  return html`<div class="banner waiting">
    <p><b>Post removed by Reddit</b> ${title}. Nurture stopped, and the outcome was saved for learning.</p>
    <button class="button small" @click=${() => followLink(last.url || REDDIT, 'Could not open the removed post.')}>View post</button>
  </div>`;
}

export function redditNurtureBanner(agent: LiveAgent) {
  // `filter` makes a new array, so the sort does not reorder the posts in the agent's own state. A
  // post without a URL is left out, because the stop and resume request names its post by URL.
  const posts = postsOf(agent)
    .filter((post) => post.url && !isRemoved(post))
    .sort((a, b) => b.publishedAt - a.publishedAt)
    .slice(0, MAX_NURTURED);
  return posts.length > 0 ? posts.map((post) => nurture(agent, post)) : undefined;
}

function nurture({ id: agentId, schedulerOn }: LiveAgent, post: PublishedRedditPost) {
  // An unset interval is shown as 2 hours, and an unset stop reason becomes an empty text, which
  // ends up as plain "stopped".
  const { url, title, subreddit, nurtureStatus, nurtureStopReason = '', nurtureIntervalHrs = 2 } = post;
  const isStopped = nurtureStatus === 'stopped';
  const status = isStopped
    ? `Nurture stopped: ${STOPPED[nurtureStopReason] || nurtureStopReason || 'stopped'}.`
    : schedulerOn
      ? `Checking ${nurtureCheckText(post.nextNurtureCheckAt, Date.now())}, currently every ${nurtureIntervalHrs} hours. Stops after 72 hours without activity.`
      : 'Agent paused. Comment checks are paused.';
  // Only a stop made by hand can be undone here: a post stopped as `locked` or `inactive_72h` gets
  // no button. A post that is still nurtured gets one only while the agent's scheduler is on.
  const mayChange = isStopped ? nurtureStopReason === 'manual' : schedulerOn;
  // The button passes `isStopped` as `active`, so one handler serves both directions: a stopped
  // post sends true and resumes, a running one sends false.
  const setActive = (active: boolean) =>
    change(agentId, tarvo.setRedditPostNurture({ agentId, postUrl: url, active }), {
      done: active ? 'Post nurture resumed.' : 'Post nurture stopped.',
      refusal: 'Could not update post nurture.',
    });
  return html`<div class="banner">
    <p><b>Nurture: ${title || `r/${subreddit || 'Reddit'}`}</b> ${status}</p>
    ${
      mayChange
        ? workButton({
            label: isStopped ? 'Resume' : 'Stop nurturing',
            look: 'small',
            run: () => setActive(isStopped),
          })
        : nothing
    }
  </div>`;
}

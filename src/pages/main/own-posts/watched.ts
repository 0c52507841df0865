// Replies to the user's own posts on X and Threads: which agent answers them, and which ones need the user.

import { html, nothing } from 'lit-html';
import {
  accountOn,
  isWatchingOwnPosts,
  type LiveAgent,
  type NeedsYouEntry,
  type OwnedPostRecord,
  watchedSite,
} from '../../../shared/shared.ts';
import { workButton } from '../../kit/kit.ts';
import { followLink } from '../follow-link.ts';
import { state } from '../state.ts';
import { change } from './requests.ts';
import { postAge, snippet, watchSummary } from './texts.ts';
import './own-posts.css';

/**
 * Limits the posts listed in the block; the summary line above them still counts all active ones.
 */
const MAX_POSTS = 2;
/**
 * Further waiting replies are not dropped but folded into a list that the user can open.
 */
const MAX_WAITING = 3;
const NOT_OPENED = 'Could not open that reply.';

/** Agents that only write posts. Replies are answered by another agent. */
const POSTING: Partial<Record<string, OwnedPostRecord['platform']>> = {
  'twitter-post': 'twitter',
  'threads-post': 'threads',
};

/**
 * Wording for the reason codes of waiting replies. Any other code reads "needs your answer".
 */
const REASONS: Record<string, string> = {
  may_need_help: 'somebody may need help',
  hostile: 'hostile',
  open_question: 'has a question that is still open',
  sensitive_topic: 'sensitive topic',
  asks_for_commitment: 'asks about pricing, support, or a call',
};

/**
 * An agent that only writes posts gets a short pointer to the agent that answers for its account,
 * or no banner if there is none. Any other agent shows its own watched posts and the replies that
 * wait for the user.
 */
export function ownedPostBanner(agent: LiveAgent) {
  const site = POSTING[agent.platform];
  if (site) {
    const answering = answeringAgent(agent, site);
    return (
      answering && block(`Answered by ${answering.personaName || 'your reply agent'}; see its card.`, 'quiet')
    );
  }
  // The state may be missing or hold no list, and the code below needs an array.
  const posts = Array.isArray(agent.state?.ownedPosts) ? agent.state.ownedPosts : [];
  // Worked out before the check for watching, so that replies collected earlier stay visible after
  // the agent stops watching. With no replies this is undefined, and the card gets no banner.
  const waiting = waitingReplies(agent.id, posts);
  // Nobody else tells the user about these.
  if (!isWatchingOwnPosts(agent)) return waiting;
  // Newest posts first. The filter has already copied the list, so sorting leaves the agent's
  // record as it was.
  const active = posts
    .filter(({ status }) => status === 'active')
    .sort((a, b) => b.publishedAt - a.publishedAt);
  return html`${block(
    watchSummary(agent, posts, Date.now()),
    agent.schedulerOn ? '' : 'paused',
    active.slice(0, MAX_POSTS).map((post) => watchedPost(agent.id, post)),
  )}${waiting ?? nothing}`;
}

/** Those where somebody may need help come first, then the latest. */
function waitingReplies(agentId: string, posts: OwnedPostRecord[]) {
  // A number instead of a boolean, so that two replies can be compared by subtraction. A result of
  // 0 passes the decision on to the time.
  const isUrgent = ({ reason }: NeedsYouEntry) => Number(reason === 'may_need_help');
  // Replies of all posts are merged before sorting, so an urgent one comes to the top whichever
  // post it belongs to. After the last step the list holds finished templates, no longer records.
  const waiting = posts
    .flatMap(({ needsYou }) => needsYou ?? [])
    .sort((a, b) => isUrgent(b) - isUrgent(a) || b.at - a.at)
    .map((reply) => waitingReply(agentId, reply));
  // With five waiting replies, three are shown and the summary reads "2 more waiting for you".
  const more = waiting.slice(MAX_WAITING);
  if (waiting.length === 0) return undefined;
  return html`${waiting.slice(0, MAX_WAITING)}${
    more.length > 0
      ? html`<details class="more-waiting"><summary>${more.length} more waiting for you</summary>${more}</details>`
      : nothing
  }`;
}

/** The first agent that answers replies for the same account. */
function answeringAgent(agent: LiveAgent, site: OwnedPostRecord['platform']): LiveAgent | undefined {
  // Without a known account there is no search. Otherwise two agents whose accounts are both
  // unknown would count as a match.
  const account = accountOn(site, agent);
  // The other agent must be fully set up, be watching its own posts on the same site and use the
  // same account. The agent itself is excluded.
  return account
    ? [...state.agentsMap.values()].find(
        (other) =>
          other.id !== agent.id &&
          other.onboardingComplete &&
          watchedSite(other) === site &&
          isWatchingOwnPosts(other) &&
          accountOn(site, other) === account,
      )
    : undefined;
}

/**
 * `look` is added to the section's classes; an empty one gives the normal appearance. `posts` may
 * be left out, as in the pointer to another agent.
 */
function block(line: string, look: string, posts: unknown = nothing) {
  return html`<section class="well own-posts ${look}">
    <h4>Replies on my posts</h4>
    <p>${line}</p>
    ${posts}
  </section>`;
}

function watchedPost(agentId: string, { postId, postUrl, postText, publishedAt }: OwnedPostRecord) {
  // The request is made only on the click. `change` then reads the agent again, after success and
  // refusal alike, so the card follows the stored state.
  const stop = () =>
    change(agentId, tarvo.stopOwnedPost({ agentId, postId }), {
      done: 'Stopped watching this post for replies.',
      refusal: 'Could not stop watching this post.',
    });
  // An empty text gives an empty snippet, and the row then says "your post". The tooltip holds the
  // whole text, not the shortened one.
  const text = snippet(postText ?? '');
  return html`<div class="own-post">
    <p><span class="cut" data-tip=${postText || nothing}>${text ? `"${text}"` : 'your post'}</span>
      <small>${postAge(publishedAt, Date.now())}</small></p>
    ${postUrl ? html`<button class="button quiet small" @click=${() => followLink(postUrl, NOT_OPENED)}>Open</button>` : nothing}
    ${workButton({ label: 'Stop watching', look: 'quiet small', run: stop })}
  </div>`;
}

function waitingReply(agentId: string, { id: replyId, url, author, text, reason }: NeedsYouEntry) {
  // No `done` text is passed, so success brings no toast. A refusal is still reported.
  const dismiss = () =>
    change(agentId, tarvo.dismissOwnedPostNeedsYou({ agentId, replyId }), {
      refusal: 'Could not update this reply.',
    });
  return html`<div class="banner waiting">
    <p><b>Waiting for you: @${author}</b> ${REASONS[reason] ?? 'needs your answer'} · "${text}"</p>
    ${url ? html`<button class="button small" @click=${() => followLink(url, NOT_OPENED)}>Open</button>` : nothing}
    ${workButton({ label: 'Done', look: 'small', run: dismiss })}
  </div>`;
}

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

const MAX_POSTS = 2;
const MAX_WAITING = 3;
const NOT_OPENED = 'Could not open that reply.';

/** Agents that only write posts. Replies are answered by another agent. */
const POSTING: Partial<Record<string, OwnedPostRecord['platform']>> = {
  'twitter-post': 'twitter',
  'threads-post': 'threads',
};

const REASONS: Record<string, string> = {
  sensitive_topic: 'sensitive topic',
  asks_for_commitment: 'asks about pricing, support, or a call',
};

export function ownedPostBanner(agent: LiveAgent) {
  const site = POSTING[agent.platform];
  if (site) {
    const answering = answeringAgent(agent, site);
    return (
      answering && block(`Answered by ${answering.personaName || 'your reply agent'}; see its card.`, 'quiet')
    );
  }
  if (!isWatchingOwnPosts(agent)) return undefined;
  const posts = Array.isArray(agent.state?.ownedPosts) ? agent.state.ownedPosts : [];
  const active = posts
    .filter(({ status }) => status === 'active')
    .sort((a, b) => b.publishedAt - a.publishedAt);
  const waiting = posts.flatMap(({ needsYou }) => needsYou ?? []).sort((a, b) => b.at - a.at);
  return html`${block(
    watchSummary(agent, posts, Date.now()),
    agent.schedulerOn ? '' : 'paused',
    active.slice(0, MAX_POSTS).map((post) => watchedPost(agent.id, post)),
  )}${waiting.slice(0, MAX_WAITING).map((reply) => waitingReply(agent.id, reply))}`;
}

/** The first agent that answers replies for the same account. */
function answeringAgent(agent: LiveAgent, site: OwnedPostRecord['platform']): LiveAgent | undefined {
  const account = accountOn(site, agent);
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

function block(line: string, look: string, posts: unknown = nothing) {
  return html`<section class="well own-posts ${look}">
    <h4>Replies on my posts</h4>
    <p>${line}</p>
    ${posts}
  </section>`;
}

function watchedPost(agentId: string, { postId, postUrl, postText, publishedAt }: OwnedPostRecord) {
  const stop = () =>
    change(agentId, tarvo.stopOwnedPost({ agentId, postId }), {
      done: 'Stopped watching this post for replies.',
      refusal: 'Could not stop watching this post.',
    });
  const text = snippet(postText ?? '');
  return html`<div class="own-post">
    <p><span class="cut" data-tip=${postText || nothing}>${text ? `"${text}"` : 'your post'}</span>
      <small>${postAge(publishedAt, Date.now())}</small></p>
    ${postUrl ? html`<button class="button quiet small" @click=${() => followLink(postUrl, NOT_OPENED)}>Open</button>` : nothing}
    ${workButton({ label: 'Stop watching', look: 'quiet small', run: stop })}
  </div>`;
}

function waitingReply(agentId: string, { id: replyId, url, author, text, reason }: NeedsYouEntry) {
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

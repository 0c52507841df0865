// Looks at one person: who they are, whether the two accounts have talked before, how well they fit, and what
// to write to them. If something fails that has nothing to do with them, they are tried again on another day.

import { RateLimitError, showsTarget } from '../../browser/browser.ts';
import type { PageBudget, SocialRelationship } from '../../outreach/outreach.ts';
import { type InstagramCandidate, messageOf } from '../../shared/shared.ts';
import { instagram } from '../../sites/sites.ts';
import { asksForLogin, say } from '../common/common.ts';
import {
  approach,
  judge,
  NO_PAGES_LEFT,
  recordFailure,
  recordUnread,
  sayUntilNextRun,
  type Verdict,
} from '../prospecting/prospecting.ts';
import { isOwnAccount } from './account.ts';
import { forgetConversation, recordConversation } from './conversation.ts';
import { refusalOf } from './discovery.ts';
import { PAGES_FOR_CONVERSATION, summarizePosts } from './posts.ts';
import type { StoredProfile } from './recipient.ts';
import { dossierText, type Research, scoreProspect } from './research.ts';
import { isUnsafe } from './safety.ts';
import type { InstagramDmWork } from './settings.ts';
import { kind } from './state.ts';
import { generateDm } from './writing.ts';

const LATEST_POSTS = 3;

export async function qualify(
  work: InstagramDmWork,
  candidate: InstagramCandidate,
  pages: PageBudget,
): Promise<Verdict> {
  const { handle, caption, comment } = candidate;
  if (isUnsafe(work, handle, { candidate_caption: caption, founder_comment: comment })) return 'next';
  if (refusalOf(work, handle)) return 'next';
  const isStopped = () => work.config.shouldStop?.() === true;
  const research = await lookAtPerson(work, candidate, pages);
  if (typeof research === 'string') return research;
  if (isStopped()) return 'stop';
  const conversation = await lookAtConversation(work, handle, pages);
  if (typeof conversation === 'string') return conversation;
  if (isStopped()) return 'stop';
  return decide(work, research, conversation);
}

async function lookAtPerson(
  work: InstagramDmWork,
  candidate: InstagramCandidate,
  pages: PageBudget,
): Promise<Research | 'next' | 'stop'> {
  const { page, config } = work;
  const { handle, source, caption } = candidate;
  const leave = (outcome: string, why: string) => {
    say(work, `@${handle}: ${why} — skipping.`);
    judge(work, handle, outcome);
    return 'next' as const;
  };
  if (pages.take(1, PAGES_FOR_CONVERSATION)) return 'stop';
  say(work, `Visiting @${handle}'s profile...`);
  const profile = await instagram.readProfile(page, handle);
  if (profile === 'login') return askForLogin(work);
  if (!profile) return postpone(work, handle, 'The profile did not load.');
  if (!(await isOwnAccount(work))) return 'stop';
  const { isGone, isPrivate, name, bio, followers, grid } = profile;
  if (isGone) return leave('scrape_failed', 'nobody has this name any more');
  if (isPrivate) return leave('private_profile', 'the profile is private');
  if (!name && !bio) return postpone(work, handle, 'The profile shows nothing.');
  if (isUnsafe(work, handle, { profile_bio: bio, profile_heading: name })) return 'next';

  // For people found by a post, that post is enough, so no further ones are read.
  const max = source === 'topic' ? 0 : config.instagramDiscoveryTerms.length > 0 ? 1 : LATEST_POSTS;
  const latest = grid.filter(({ pinned }) => !pinned);
  const { summaries, missed } = await summarizePosts(work, latest.slice(0, max), pages);
  if (asksForLogin(work, 'instagram')) return askForLogin(work);
  if (summaries.length === 0 && !caption) {
    if (missed === 'no-pages') {
      say(work, NO_PAGES_LEFT);
      return 'stop';
    }
    return missed
      ? postpone(work, handle, 'The posts did not load.')
      : leave('no_research_context', 'there is nothing to begin a message with');
  }
  return { candidate, profile: { name, bio, followers }, posts: summaries };
}

/**
 * Keeps a person for another day. Without a connection the run ends, since no page loads and this says
 * nothing about the person.
 */
async function postpone(work: InstagramDmWork, handle: string, reason: string): Promise<'next' | 'stop'> {
  if (await instagram.isUnreachable(work.page)) {
    sayUntilNextRun(work, 'Instagram does not load.');
    return 'stop';
  }
  say(work, `@${handle}: ${reason}`, 'warn');
  return recordFailure(work, handle, 'profile', () => recordUnread(work, handle));
}

function askForLogin(work: InstagramDmWork): 'stop' {
  work.emit('status', 'needs-login');
  say(work, 'Log in to Instagram before running this agent.', 'warn');
  return 'stop';
}

/** Reads the conversation: people who have got a message from the account before get no first message. */
async function lookAtConversation(
  work: InstagramDmWork,
  handle: string,
  pages: PageBudget,
): Promise<SocialRelationship | 'next' | 'stop'> {
  const { page, outreach, account, agentId } = work;
  const isOnProfile = showsTarget(page.url(), instagram.profileUrl(handle));
  if (pages.take(isOnProfile ? 1 : PAGES_FOR_CONVERSATION)) return 'stop';
  let conversation: SocialRelationship;
  try {
    if (!isOnProfile) await instagram.openPerson(page, handle);
    const opened = await instagram.openConversation(page, handle);
    if (opened === 'unread') throw new Error('The conversation did not load.');
    if (opened === 'closed') return leaveClosed(work, handle);
    conversation = recordConversation(work, handle, opened.chat);
  } catch (error) {
    if (error instanceof RateLimitError) throw error;
    if (asksForLogin(work, 'instagram')) return askForLogin(work);
    return postpone(work, handle, messageOf(error));
  }
  const { state, latestInboundText } = conversation;
  if (state === 'inbound_only' && isUnsafe(work, handle, { inbound_message: latestInboundText }))
    return 'next';
  const message = { agent_id: agentId, handle, platform: kind.platform, account_key: account };
  const reason = outreach.wasWrittenTo(message) ? 'founder_already_messaged' : refusalOf(work, handle);
  if (!reason) return conversation;
  say(work, `@${handle}: ${WHY_NOT[reason] ?? reason} — skipping.`);
  judge(work, handle, reason);
  return 'next';
}

const WHY_NOT: Record<string, string> = {
  founder_already_messaged: 'you have written to them before',
  conversation_direction_unknown: 'who wrote in your conversation cannot be told',
};

/**
 * Records a person without a button for messages. Nearly everybody has one, so two in a row mean that the
 * site has a problem.
 */
function leaveClosed(work: InstagramDmWork, handle: string): 'next' | 'stop' {
  say(work, `@${handle}: they take no messages — skipping.`);
  const mark = () => {
    recordConversation(work, handle, 'closed');
    judge(work, handle, 'dm_unavailable');
  };
  return recordFailure(work, handle, 'messages', mark, () => forgetConversation(work, handle));
}

async function decide(
  work: InstagramDmWork,
  research: Research,
  conversation: SocialRelationship,
): Promise<Verdict> {
  const { outreach, account, agentId } = work;
  const { candidate, profile, posts } = research;
  const { handle, source, postUrl } = candidate;
  const { state, fingerprint, latestInboundText } = conversation;
  const isReply = state === 'inbound_only';
  say(work, `Scoring @${handle} against your ICP...`);
  const fit = await scoreProspect(
    work,
    dossierText(research, isReply ? (latestInboundText ?? '') : ''),
    isReply,
  );
  if (fit === 'unavailable') return 'stop';
  if (fit === 'unreadable') return recordFailure(work, handle, 'score', () => recordUnread(work, handle));
  const { score, reasoning, hook } = fit;
  const stored: StoredProfile = { ...profile, posts, candidate, relationship: conversation };
  const profileUrl = instagram.profileUrl(handle);
  outreach.upsertProspect({
    handle,
    platform: kind.platform,
    accountKey: account,
    agentId,
    displayName: profile.name || handle,
    profile: stored,
    score,
    scoreReasoning: reasoning,
    dmOpen: true,
    profileUrl,
  });
  const actionType = isReply ? 'dm_reply' : 'direct_message';
  const sourceUrl = postUrl ?? posts[0]?.url;
  return approach(work, {
    handle,
    fit,
    write: () => generateDm(work, { ...research, conversation, reasoning, hook }),
    outcome: 'draft_invalid',
    more: {
      actionType,
      profileUrl,
      sourceUrl,
      sourceType: source,
      sourceContext: hook,
      relationshipSnapshot: { state, fingerprint, latestInboundText },
    },
    entry: { actionType, profileUrl, sourceUrl },
  });
}

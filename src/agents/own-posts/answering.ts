// Decides about the new replies to one post, and writes the answers: as drafts for the user, or to be
// published.

import { type AgentTools, limitReached, type NewDraft, type PageWork, restFor } from '../../engine/engine.ts';
import { createBadHours, USELESS_MODEL } from '../../generation/generation.ts';
import {
  type Agent,
  accountOn,
  draftsCap,
  messageOf,
  type NeedsYouEntry,
  normHandle,
  type OwnedPostRecord,
  watchedSite,
} from '../../shared/shared.ts';
import { ownPosts } from '../../sites/sites.ts';
import { isTaken } from '../common/common.ts';
import { isForAuthor } from './prompt.ts';
import { markSeen } from './records.ts';
import {
  addNeedsYou,
  type Candidate,
  classifyReply,
  type ExclusionContext,
  type Partition,
  rankReplies,
} from './screening.ts';
import { EXCLUDED, NEEDS_YOU } from './texts.ts';
import type { WatchedPosts, WatchingModules } from './watched-posts.ts';

/** An answer that goes out without the user's review. */
export interface Answer {
  post: OwnedPostRecord;
  reply: Candidate;
  item: NewDraft;
}

interface Watch {
  agent: Agent;
  watched: WatchedPosts;
  exclusions: ExclusionContext;
}

interface Conversation {
  post: OwnedPostRecord;
  partition: Partition;
  /** The posts from the top of the page down to the user's. */
  thread: { author: string; text: string }[];
  /** Replies that may still be read on their own pages. */
  budget: { left: number };
}

export function createAnswering({ host, drafts }: AgentTools, modules: WatchingModules) {
  const badHours = createBadHours();
  const say = ({ id }: Agent, msg: string, level: 'info' | 'warn' = 'info') =>
    host.sendLog({ level, msg, agentId: id });
  const track = (what: string, properties: Record<string, unknown>) =>
    host.trackEvent(`owned_post_${what}`, properties);

  return {
    /** Returns the answers that must be published now. */
    async answerAll(work: PageWork, watch: Watch, conversation: Conversation): Promise<Answer[]> {
      const { post, partition, budget } = conversation;
      for (const reply of partition.ownerAnswered) recordOwnAnswer(watch, post, reply);
      const answers: Answer[] = [];
      for (const reply of rankReplies(partition.fresh)) {
        if (budget.left <= 0 || work.config.shouldStop?.()) break;
        const flag = decide(watch, post, reply);
        if (flag === 'settled') continue;
        if (isAnswered(work, watch, post, reply)) {
          passOver(watch, post, reply);
          continue;
        }
        if (!hasRoom(work, watch)) break;
        budget.left--;
        if (!(await isUnanswered(work, watch, post, reply))) continue;
        const text = await write(work, watch, conversation, reply);
        if (!text) continue;
        const unreadBecause = watch.exclusions.automatic ? await work.readFirst(text) : '';
        const item = itemOf(watch, post, reply, { text, flag, unreadBecause });
        if (item.context.automatic) {
          settle(watch, post, reply, 'publishing', (record) => recordAnswered(record, reply));
          answers.push({ post, reply, item });
        } else keepForReview(watch, post, reply, item);
      }
      return answers;
    },
  };

  function settle(
    { watched }: Watch,
    post: OwnedPostRecord,
    { id }: Candidate,
    disposition: string,
    more: (record: OwnedPostRecord) => void = () => {},
  ): void {
    watched.update(post, (record) => {
      markSeen(record, id, disposition);
      more(record);
    });
  }

  function recordOwnAnswer(watch: Watch, post: OwnedPostRecord, reply: Candidate): void {
    settle(watch, post, reply, 'manual_owner_reply', (record) => {
      record.counts.skippedManual++;
    });
    say(watch.agent, `Skipped @${reply.author} because you already replied manually.`);
    track('reply_skipped_manual', { platform: post.platform });
  }

  /** Decides without asking the model; `undefined` for a reply that gets a plain answer. */
  function decide(
    watch: Watch,
    post: OwnedPostRecord,
    reply: Candidate,
  ): 'asks_for_commitment' | 'settled' | undefined {
    const { agent, watched, exclusions } = watch;
    const { platform } = post;
    const record = watched.posts().find(({ postId }) => postId === post.postId) ?? post;
    const verdict = classifyReply(reply, record, exclusions);
    if (verdict.action === 'answer') return verdict.flag;
    const { reason } = verdict;
    if (verdict.action === 'needs_you') {
      leaveToUser(watch, post, reply, verdict.reason);
      return 'settled';
    }
    const excluded = EXCLUDED[verdict.reason];
    settle(watch, post, reply, reason, ({ counts }) => {
      if (excluded) counts.skippedExcluded++;
      else counts.skippedSpam++;
    });
    if (excluded) say(agent, `Skipped a reply from @${reply.author} because ${excluded}.`);
    track(excluded ? 'reply_skipped_excluded' : 'reply_skipped_spam', { platform, kind: reason });
    return 'settled';
  }

  function leaveToUser(
    watch: Watch,
    post: OwnedPostRecord,
    reply: Candidate,
    reason: NeedsYouEntry['reason'],
  ): void {
    settle(watch, post, reply, `needs_you:${reason}`, (now) => addNeedsYou(now, reply, reason));
    const where = reply.url ? `: ${reply.url}` : '.';
    say(
      watch.agent,
      `@${reply.author} replied to your post and ${NEEDS_YOU[reason]}, so it is waiting for you${where}`,
    );
    track('reply_needs_you', { platform: post.platform, kind: reason });
  }

  /** True when any agent of the account has answered, since several can watch the same posts. */
  function isAnswered(work: PageWork, watch: Watch, post: OwnedPostRecord, reply: Candidate): boolean {
    const publisher = modules[post.platform].publishers?.reply;
    const { id: draftId, context } = itemOf(watch, post, reply, { text: '', unreadBecause: '' });
    return publisher !== undefined && isTaken(work, publisher, context, post.account, draftId);
  }

  function passOver(watch: Watch, post: OwnedPostRecord, reply: Candidate): void {
    settle(watch, post, reply, 'not_queued');
    say(watch.agent, `Skipped @${reply.author}: already queued or already answered.`);
  }

  /** Whether another answer is allowed. Checked before a page is loaded for the reply. */
  function hasRoom({ book }: PageWork, { agent, exclusions }: Watch): boolean {
    if (exclusions.automatic) {
      const site = watchedSite(agent) ?? 'twitter';
      if (restFor(book, 'planned', { platform: agent.platform, ownAccount: accountOn(site, agent) }))
        return false;
      const cap = drafts.dailyCapFor(agent, { type: 'reply' }, { leaves: 'planned' });
      if (!cap?.reached) return true;
      say(agent, `${limitReached(cap)} Replies on your posts will be answered after the reset.`);
      return false;
    }
    if (!isQueueFull(agent)) return true;
    say(agent, 'Review queue is full. New replies on your posts will be drafted once you clear some.');
    return false;
  }

  async function isUnanswered(
    { page }: PageWork,
    watch: Watch,
    post: OwnedPostRecord,
    reply: Candidate,
  ): Promise<boolean> {
    const { platform, postId, account: ownHandle } = post;
    const { url: replyUrl, id: replyId, author } = reply;
    const seen = await ownPosts.inspectReply(page, { platform, replyUrl, replyId, postId, ownHandle });
    track('reply_verified', {
      platform,
      outcome: seen.kind,
      ownerReplied: seen.kind === 'ok' && seen.ownerReplied,
      ...(seen.kind === 'failed' && { reason: seen.reason.slice(0, 80) }),
    });
    if (seen.kind === 'ok' && !seen.ownerReplied) return true;
    if (seen.kind === 'ok') recordOwnAnswer(watch, post, reply);
    else if (seen.kind === 'unavailable' || seen.kind === 'nested') settle(watch, post, reply, seen.kind);
    else {
      const reason = `could not confirm it answers your post and is unanswered (${seen.reason})`;
      say(watch.agent, `Left @${author}'s reply for later: ${reason}.`);
    }
    return false;
  }

  /** Empty when there is no answer now. */
  async function write(
    work: PageWork,
    watch: Watch,
    { post, thread }: Conversation,
    reply: Candidate,
  ): Promise<string> {
    const { agent, watched } = watch;
    const { author, text: postText } = reply;
    const known = watched.posts().find(({ postId }) => postId === post.postId) ?? post;
    const isUnread = watch.exclusions.automatic;
    const ownedPostContext = { postText: known.postText, threadContext: thread, isUnread };
    const config = { ...work.config, brandMentionMode: 'off', ownedPostContext } as typeof work.config;
    try {
      const answers = modules[post.platform].answers;
      const written = await answers?.write({ ...work, config }, { context: { author, postText } });
      if (written?.text) return written.text;
      if (isUnread && isForAuthor(written?.reason)) {
        leaveToUser(watch, post, reply, 'asks_for_commitment');
        return '';
      }
      if (written?.isUnusable && !badHours.isHopeless(`${agent.id} ${reply.id}`)) {
        say(agent, `Left @${author}'s reply for later. ${USELESS_MODEL}.`, 'warn');
        return '';
      }
      settle(watch, post, reply, 'declined');
      if (written?.reason) say(agent, `Did not reply to @${author}: ${written.reason}`);
    } catch (error) {
      say(agent, `Could not write a reply to @${author}: ${messageOf(error)}`, 'warn');
    }
    return '';
  }

  function keepForReview(watch: Watch, post: OwnedPostRecord, reply: Candidate, item: NewDraft): void {
    const { agent } = watch;
    const { author } = reply;
    if (drafts.persistDraft(agent.id, item, { cap: draftsCap(agent) })) {
      settle(watch, post, reply, 'queued', (record) => {
        recordAnswered(record, reply);
        record.counts.drafted++;
      });
      say(agent, `Queued a reply to @${author} on your post for review.`);
      track('reply_drafted', { platform: post.platform });
    } else if (!isQueueFull(agent)) passOver(watch, post, reply);
    // With a full queue, the reply waits until the user has reviewed some drafts. In automatic mode they may
    // never look there, so they are told.
    else if (watch.exclusions.automatic) leaveToUser(watch, post, reply, 'asks_for_commitment');
  }

  function isQueueFull(agent: Agent): boolean {
    return drafts.draftsOf(agent.id).length >= draftsCap(agent);
  }
}

function recordAnswered(record: OwnedPostRecord, { author }: Candidate): void {
  record.answeredAuthors[normHandle(author)] = Date.now();
}

/** The draft of an answer. It names the reply as its target, not the user's post. */
function itemOf(
  { agent, exclusions }: Watch,
  { platform, postId, postUrl, postText, account }: OwnedPostRecord,
  reply: Candidate,
  { text, flag, unreadBecause }: { text: string; flag?: 'asks_for_commitment'; unreadBecause: string },
): NewDraft {
  const url = reply.url ?? undefined;
  return {
    id: `${agent.id}-owned-${postId}-${reply.id}`,
    type: 'reply',
    content: text,
    context: {
      ...(platform === 'threads'
        ? { postUrl: url, postText: reply.text }
        : { tweetUrl: url, tweetText: reply.text }),
      author: reply.author,
      createdAt: reply.datetime,
      sourceType: 'owned-post-reply',
      ownedPostAgentId: agent.id,
      linkedReplyAgentId: agent.id,
      ownedPostId: postId,
      ownedPostUrl: postUrl,
      ownedPostText: postText,
      ownedPostPlatform: platform,
      ownedPostAccount: account,
      ownedReplyId: reply.id,
      ownedReplyUrl: url,
      automatic: exclusions.automatic && !unreadBecause,
      ...(unreadBecause && { unreadBecause }),
      ...(flag && { reviewFlag: flag }),
    },
  };
}

// Sorts the new replies to the user's posts, and writes the answers: as drafts for the user, or to be
// published.

import { type AgentTools, limitReached, type NewDraft, type PageWork, restFor } from '../../engine/engine.ts';
import {
  createBadHours,
  hasSecurityThreat,
  type LlmChat,
  USELESS_MODEL,
} from '../../generation/generation.ts';
import {
  type Agent,
  accountOn,
  asSentence,
  draftsCap,
  messageOf,
  type NeedsYouEntry,
  normHandle,
  type OwnedPostRecord,
  watchedSite,
} from '../../shared/shared.ts';
import { ownPosts } from '../../sites/sites.ts';
import { isTaken } from '../common/common.ts';
import { isOver, markSeen } from './records.ts';
import {
  addNeedsYou,
  type Candidate,
  classifyReply,
  type ExclusionContext,
  isAnswerable,
  type Open,
  type Partition,
  type ReplyVerdict,
  rankReplies,
  reasonForUser,
} from './screening.ts';
import { type Kind, kindIn, sortReplies } from './sorting.ts';
import { count, EXCLUDED, NEEDS_YOU } from './texts.ts';
import type { WatchedPosts, WatchingModules } from './watched-posts.ts';

/** An answer that goes out without the user's review. */
export interface Answer {
  post: OwnedPostRecord;
  reply: Candidate;
  item: NewDraft;
}

export interface Watch {
  agent: Agent;
  watched: WatchedPosts;
  exclusions: ExclusionContext;
  /** Whom the account's agents have answered below a post. */
  answeredBelow(postId: string): ReadonlySet<string>;
}

interface Conversation {
  /** With the whole text. */
  post: OwnedPostRecord;
  partition: Partition;
  /** The posts from the top of the page down to the user's. */
  thread: { author: string; text: string }[];
}

export interface OpenReply extends Open, Pick<Conversation, 'thread'> {}

interface Settled {
  reply: Candidate;
  verdict: Exclude<ReplyVerdict, { action: 'answer' }>;
}

/** The most answers in one check: each costs a page and a call of the model. */
const MAX_ANSWERS = 5;

/** `chat` sorts the replies. */
export function createAnswering({ host, drafts }: AgentTools, modules: WatchingModules, chat: LlmChat) {
  const badHours = createBadHours();
  /** What the replies are that wait for an answer. */
  const sorted = new Map<string, Kind>();
  /** How often an answer was tried, by the id of the reply. */
  const tries = new Map<string, number>();
  const triesOf = ({ id }: Candidate) => tries.get(id) ?? 0;
  const say = ({ id }: Agent, msg: string, level: 'info' | 'warn' = 'info') =>
    host.sendLog({ level, msg, agentId: id });
  const track = (what: string, properties: Record<string, unknown>) =>
    host.trackEvent(`owned_post_${what}`, properties);

  return {
    /**
     * Shows the user what needs them, whether or not there is room for answers now. Returns the replies that
     * may get one from the agent.
     */
    async sortAll(work: PageWork, watch: Watch, conversation: Conversation): Promise<OpenReply[]> {
      const { exclusions, answeredBelow } = watch;
      const { post, partition, thread } = conversation;
      for (const reply of partition.ownerAnswered) recordOwnAnswer(watch, post, reply);
      await sort(work, watch, post, partition.fresh);
      const answered = answeredBelow(post.postId);
      const open: OpenReply[] = [];
      const settled: Settled[] = [];
      for (const reply of partition.fresh) {
        // While the model is away, replies wait for it as long as the post is watched.
        const kind = sorted.get(reply.id) ?? (isOver(post) ? 'unclear' : undefined);
        if (!kind) continue;
        const verdict = classifyReply(reply.author, kind, answered, exclusions);
        if (verdict.action !== 'answer') settled.push({ reply, verdict });
        else if (!isOver(post)) open.push({ post, thread, reply, kind, flag: verdict.flag });
        // An answer of the agent would come too late.
        else if (verdict.flag || kind === 'question') {
          const reason = verdict.flag ?? 'open_question';
          settled.push({ reply, verdict: { action: 'needs_you', reason } });
        }
      }
      settleAll(watch, post, settled);
      return open;
    },

    /** Returns the answers that must be published now. */
    async answerAll(work: PageWork, watch: Watch, open: OpenReply[]): Promise<Answer[]> {
      const answers: Answer[] = [];
      const written: string[] = [];
      const ranked = rankReplies(open, triesOf);
      let left = MAX_ANSWERS;
      for (const [place, one] of ranked.entries()) {
        const { post, reply, kind, flag } = one;
        if (left === 0 || work.config.shouldStop?.()) break;
        if (kind === 'thanks' && !hasMuchRoom(watch)) continue;
        if (isAnswered(work, watch, post, reply)) {
          passOver(watch, post, reply);
          continue;
        }
        if (!hasRoom(work, watch)) {
          for (const { post, reply, flag } of ranked.slice(place)) {
            if (flag) leaveToUser(watch, post, reply, flag);
          }
          break;
        }
        left--;
        tries.set(reply.id, triesOf(reply) + 1);
        if (!(await isUnanswered(work, watch, post, reply))) continue;
        const text = await write(work, watch, one, written);
        if (!text) continue;
        written.push(text);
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

  /** Adds to `sorted` what is not in it yet. Never rejects: the next check tries again. */
  async function sort(
    { config }: PageWork,
    { agent, exclusions }: Watch,
    post: OwnedPostRecord,
    replies: Candidate[],
  ): Promise<void> {
    const unread: Candidate[] = [];
    for (const reply of replies.filter(({ id }) => !sorted.has(id))) {
      const { id, author, text } = reply;
      if (exclusions.ownAccounts.has(author)) sorted.set(id, 'none');
      // Only a picture.
      else if (!text.trim()) sorted.set(id, 'chatter');
      else if (hasSecurityThreat(text)) sorted.set(id, 'unclear');
      else unread.push(reply);
    }
    try {
      await sortReplies(chat, config, post.postText, unread, sorted);
    } catch (error) {
      const left = count(unread.filter(({ id }) => !sorted.has(id)).length, 'reply', 'replies');
      say(agent, `Left ${left} to your post for later. ${asSentence(messageOf(error))}`, 'warn');
    }
  }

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

  /** Settles replies that get no answer from the agent. */
  function settleAll({ agent, watched }: Watch, post: OwnedPostRecord, settled: Settled[]): void {
    if (settled.length === 0) return;
    watched.update(post, (record) => {
      for (const { reply, verdict } of settled) recordVerdict(record, reply, verdict);
    });
    const { platform } = post;
    for (const { reply, verdict } of settled) {
      const { author, url } = reply;
      const { reason: kind } = verdict;
      if (verdict.action === 'needs_you') {
        const why = `${NEEDS_YOU[verdict.reason]}, so it is waiting for you${url ? `: ${url}` : '.'}`;
        say(agent, `@${author} replied to your post and ${why}`);
        track('reply_needs_you', { platform, kind });
        continue;
      }
      const excluded = EXCLUDED[verdict.reason];
      if (excluded) say(agent, `Skipped a reply from @${author} because ${excluded}.`);
      track(excluded ? 'reply_skipped_excluded' : 'reply_skipped_spam', { platform, kind });
    }
  }

  function leaveToUser(
    watch: Watch,
    post: OwnedPostRecord,
    reply: Candidate,
    reason: NeedsYouEntry['reason'] = 'unclear',
  ): void {
    settleAll(watch, post, [{ reply, verdict: { action: 'needs_you', reason } }]);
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

  /** Thanks leave at least half of the day's limit, or of the review queue, to those who ask something. */
  function hasMuchRoom({ agent, exclusions }: Watch): boolean {
    if (!exclusions.automatic) return 2 * drafts.draftsOf(agent.id).length < draftsCap(agent);
    const cap = drafts.dailyCapFor(agent, { type: 'reply' }, { leaves: 'planned' });
    return !cap || 2 * cap.left > cap.limit;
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
    else if (badHours.isHopeless(`${watch.agent.id} ${reply.id}`)) leaveToUser(watch, post, reply);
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
    { post, thread, reply }: OpenReply,
    written: string[],
  ): Promise<string> {
    const { agent } = watch;
    const { author, text: postText } = reply;
    const isUnread = watch.exclusions.automatic;
    const ownedPostContext = { postText: post.postText, threadContext: thread, isUnread, written };
    const config = { ...work.config, brandMentionMode: 'off', ownedPostContext } as typeof work.config;
    // Answers that are not sent yet must not be repeated either.
    const latestTexts = (count: number) => [...written, ...work.book.latestTexts(count)];
    const book = { ...work.book, latestTexts };
    try {
      const answers = modules[post.platform].answers;
      const answer = await answers?.write({ ...work, config, book }, { context: { author, postText } });
      const kind = kindIn(answer?.kind);
      if (answer?.text && (!isUnread || isAnswerable(kind))) return answer.text;
      if (answer?.isUnusable && !badHours.isHopeless(`${agent.id} ${reply.id}`)) {
        say(agent, `Left @${author}'s reply for later. ${USELESS_MODEL}.`, 'warn');
      } else if (kind === 'thanks' || kind === 'chatter' || kind === 'spam') {
        settle(watch, post, reply, 'declined');
        if (answer?.reason) say(agent, `Did not reply to @${author}: ${answer.reason}`);
      } else leaveToUser(watch, post, reply, reasonForUser(kind));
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
    else if (watch.exclusions.automatic) leaveToUser(watch, post, reply);
  }

  function isQueueFull(agent: Agent): boolean {
    return drafts.draftsOf(agent.id).length >= draftsCap(agent);
  }
}

function recordVerdict(record: OwnedPostRecord, reply: Candidate, verdict: Settled['verdict']): void {
  if (verdict.action === 'needs_you') {
    markSeen(record, reply.id, `needs_you:${verdict.reason}`);
    addNeedsYou(record, reply, verdict.reason);
    return;
  }
  markSeen(record, reply.id, verdict.reason);
  if (EXCLUDED[verdict.reason]) record.counts.skippedExcluded++;
  else record.counts.skippedSpam++;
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

// Checks the agent's own posts: whether they are still there, and who commented. The state is saved after
// each post, so that a check that was interrupted continues from there.

import type { NewDraft } from '../../engine/engine.ts';
import { messageOf, type PublishedRedditPost } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { isTaken, say } from '../common/common.ts';
import { writeReply } from '../reddit-reply/reddit-reply.ts';
import { replyPublisher } from './publishers.ts';
import type { PostWork, PostWriting } from './settings.ts';
import { changeState, loadState, placeKey } from './state.ts';
import { commentId, nurtureDecision, recordSighting, type Sighting, stopNurture } from './watch-state.ts';

const MAX_ROUNDS = 4;
const MAX_COMMENTS = 50;
/** The most questions to the model in one check. */
const MAX_REPLIES = 5;

/** A post that is no longer watched, and why. */
export interface Stop {
  post: PublishedRedditPost;
  reason: string;
}

/** The functions that a check needs from the rest of the application. */
export interface CheckDesk {
  tellStop(stop: Stop): void;
  /** True when a draft for this post waits for the user already, or the queue is full. */
  isFull(postUrl: string): boolean;
  /** False when it was not kept. */
  persistDraft(draft: NewDraft): boolean;
  /** True when the model has failed on this comment before, hours ago. */
  isHopeless(commentId: string): boolean;
}

/** Throws if a post does not load. The others are then checked next time. */
export async function checkPosts(work: PostWork, desk: CheckDesk): Promise<void> {
  const { config, stateFile } = work;
  let answered = 0;
  let left = MAX_REPLIES;
  for (const { url } of loadState(stateFile).publishedPosts) {
    const post = findPost(stateFile, url);
    if (config.shouldStop?.() || !post || !nurtureDecision(post).check) continue;
    const sighting = await look(work, post);
    // The agent may have been deleted in the meantime; then nothing is stored.
    if (config.shouldStop?.()) break;
    let outcome: ReturnType<typeof recordSighting> | undefined;
    changeState(stateFile, (state) => {
      outcome = recordSighting(state, url, sighting);
    });
    answered += outcome?.answered ?? 0;
    if (outcome?.stopped) desk.tellStop({ post, reason: outcome.stopped });
    left = await draftReplies(work, post, sighting, desk, left);
  }
  if (answered > 0) {
    say(
      work,
      `Skipped ${answered} commenter(s) you already replied to. They remain eligible for DM fit research.`,
    );
  }
}

function findPost(stateFile: string, url: string): PublishedRedditPost | undefined {
  return loadState(stateFile).publishedPosts.find((post) => post.url === url);
}

async function look(work: PostWork, { url }: PublishedRedditPost): Promise<Sighting> {
  const { page, config } = work;
  // Sorted by newest, since only some of the comments are read.
  await reddit.visit(page, reddit.newestFirst(url));
  await reddit.waitForPost(page);
  if (await reddit.detectBlockPage(page)) throw new reddit.SoftLimitError('looking at a post');
  const verdict = await reddit.readModeration(page);
  const nothing = { verdict, owner: config.redditUsername, comments: [] };
  if (verdict.status !== 'active') return nothing;
  const post = await reddit.inspectPost(page, '').catch(() => undefined);
  if (post?.skip === 'locked' || post?.skip === 'archived') return { ...nothing, closed: post.skip };
  // The post's author is the user, even if the settings name nobody.
  const owner = (post && !post.skip && post.author) || config.redditUsername;
  const comments = await reddit.scrapeAllCommenters(page, owner, config.keywords, {
    maxRounds: MAX_ROUNDS,
    cap: MAX_COMMENTS,
    dedupeByAuthor: false,
  });
  // People who commented first are answered first.
  return { verdict, owner, comments: comments.reverse() };
}

/** Drafts one reply for each post at a time. People who comment later get theirs after a later check. */
async function draftReplies(
  work: PostWork,
  post: PublishedRedditPost,
  { comments }: Sighting,
  desk: CheckDesk,
  max: number,
): Promise<number> {
  const { config, stateFile } = work;
  let left = max;
  for (const comment of comments) {
    const id = commentId(comment);
    // The user may stop watching the post at any time.
    const isWatched = findPost(stateFile, post.url)?.nurtureStatus === 'active';
    if (!isWatched || left === 0 || config.shouldStop?.() || desk.isFull(post.url)) break;
    if (!(id in loadState(stateFile).awaitingReply)) continue;
    const author = reddit.userName(comment.author);
    // The model is asked once about each comment, unless it wrote nothing usable.
    const settle = () => changeState(stateFile, ({ awaitingReply }) => void delete awaitingReply[id]);
    if (isTaken(work, replyPublisher, contextOf(post, comment), config.redditUsername)) {
      settle();
      continue;
    }
    left--;
    try {
      const text = await answerComment(work, post, comment);
      const isDone = text ? desk.persistDraft(asDraft(work, post, comment, text)) : desk.isHopeless(id);
      if (isDone) settle();
    } catch (error) {
      say(work, `Could not draft a reply to u/${author}: ${messageOf(error)}`, 'warn');
    }
  }
  return left;
}

/** Writes an answer to a comment; empty when the model has nothing to say to it. */
export function answerComment(
  work: PostWriting,
  { title, body, subreddit }: Pick<PublishedRedditPost, 'subreddit' | 'title' | 'body'>,
  comment: Pick<reddit.HarvestedComment, 'text' | 'author'>,
): Promise<string> {
  const { config, stateFile } = work;
  const { rules = [] } = loadState(stateFile).research[placeKey(subreddit)] ?? {};
  const style = { agentGoal: 'build-authority', brandMentionMode: 'off', mentionPhrase: '' } as const;
  return writeReply(
    { ...work, config: { ...config, ...style } },
    {
      post: `${title}\n${body}`,
      isOwnPost: true,
      comment: comment.text,
      author: comment.author,
      mayMention: false,
      subredditRules: rules.join('\n'),
    },
    'reddit-post-followup',
  );
}

function asDraft(
  { agentId }: PostWork,
  post: PublishedRedditPost,
  comment: reddit.HarvestedComment,
  content: string,
): NewDraft {
  const random = Math.random().toString(36).slice(2, 7).padEnd(5, '0');
  return {
    id: `${agentId}-followup-${Date.now()}-${random}`,
    type: 'reply',
    content,
    context: contextOf(post, comment),
  };
}

function contextOf(
  { url: postUrl, subreddit, title: postText }: PublishedRedditPost,
  { index, author, text, permalink }: reddit.HarvestedComment,
): NewDraft['context'] {
  const name = reddit.userName(author);
  return {
    postUrl,
    subreddit,
    postText,
    author: `u/${name}`,
    targetCommentIndex: index,
    targetCommentAuthor: name,
    targetCommentText: text,
    targetCommentUrl: permalink,
    sourceType: 'owned-post-commenter',
  };
}

/** Stops watching posts that are over, which needs no page. */
export function stopIdlePosts(stateFile: string): Stop[] {
  const now = Date.now();
  const isOver = (post: PublishedRedditPost) =>
    post.nurtureStatus !== 'stopped' && nurtureDecision(post, now).stopped;
  if (!loadState(stateFile).publishedPosts.some(isOver)) return [];
  const stops: Stop[] = [];
  changeState(stateFile, ({ publishedPosts }) => {
    for (const post of publishedPosts.filter(isOver)) {
      const { reason } = nurtureDecision(post, now);
      stopNurture(post, reason, now);
      stops.push({ post, reason });
    }
  });
  return stops;
}

// The trial of agents that answer other people: they find one post that is worth an answer.

import { answerTo, type IpcResult, type PlatformKey, type RedditTarget } from '../../../shared/shared.ts';
import { editor } from '../editor.ts';
import { type Found, type Kind, type Subject, valueOrThrow } from './subject.ts';

/**
 * Limits what the card shows of a Reddit post. The model still gets the whole body.
 */
const LONGEST_BODY = 600;

const NOT_YET = 'Nothing is published until you approve.';

type Answering = Pick<Kind, 'intro' | 'searching' | 'begin' | 'limit' | 'namesModel'>;

/**
 * The order of the spreads matters. The entries of `kind` replace the defaults above them, and
 * `intro` comes last because the spread would otherwise bring back the one without the closing
 * sentence. Replacement is shallow: an entry with its own `publishing` must give all of its
 * fields, as Reddit and Threads do.
 */
const replying = (site: string, kind: Answering & Partial<Kind>): Kind => ({
  site,
  isLive: true,
  writes: 'reply',
  draft: { title: 'Your reply', badge: 'Reply' },
  publishing: {
    button: `Reply on ${site} →`,
    hint: 'This will open your browser and post the reply',
    doing: (who) => `Replying to ${who}...`,
    done: (who) => `Replied to ${who}`,
    failed: 'Reply failed',
  },
  ...kind,
  intro: `${kind.intro} ${NOT_YET}`,
});

/**
 * The reverse of replying(): here `kind` is spread first, so the words for comments win. The
 * result then passes through replying(), which puts them over its own defaults and completes the
 * intro.
 */
const commenting = (site: string, kind: Answering): Kind =>
  replying(site, {
    ...kind,
    writes: 'comment',
    draft: { title: 'Your comment', hint: 'below the post', badge: 'Comment' },
    publishing: {
      button: `Post comment on ${site} →`,
      hint: 'This will open your browser and post the comment',
      doing: (who) => `Posting your comment on ${who}'s post...`,
      done: (who) => `Commented on ${who}'s post`,
      failed: 'Comment failed',
    },
  });

/** The fields of each request, with the current settings of the agent. */
const about = (skipped: object = {}) => ({ ...editor.agent, ...skipped });

/** Some sites return the message for the user as `reason`. */
async function withReason(request: Promise<IpcResult>): Promise<IpcResult> {
  const answer = await answerTo(request);
  const { reason } = answer as { reason?: string };
  // The message moves to `error`, the field the status line prints. Successful answers, and
  // failures without a reason, are returned unchanged.
  return answer.ok || !reason ? answer : { ...answer, error: reason };
}

/** The text for the model begins with the title, which is shown separately. */
const withoutTitle = (body: string, title: string) =>
  body.startsWith(title) ? body.slice(title.length).trimStart() : body;

/**
 * Finds one post and returns the functions that write and publish for it. They share the post
 * through the closure, so an answer cannot end up below a different one. The other searches below
 * follow the same pattern: a failed search throws in valueOrThrow, before there is a subject.
 */
async function onReddit(skipped: string[]): Promise<Subject> {
  const { post } = valueOrThrow(await tarvo.findTrialRedditPost(about({ trialSkipRedditIds: skipped })));
  const { url, subreddit, title, body, author, comments, targetKind, targetCommentIndex: index } = post;
  // Read once, so publishing uses the agent that did the search, whereas about() reads the
  // settings anew for every text.
  const { agentId } = editor.agent;
  // Matched by the `index` stored in the comment, not by its place in the array. There may be no
  // match, hence the fallbacks below.
  const comment = comments.find((one) => one.index === index);
  const isRoot = targetKind === 'root';
  const target: RedditTarget = isRoot
    ? { kind: 'root' }
    : { index, author: comment?.author ?? '', text: comment?.text ?? '' };
  // The url doubles as the id. The title is removed before the cut, so it takes none of the 600
  // characters: with the title "Need help", a body "Need help My app fails" is shown as "My app
  // fails". A reply to the post itself carries a note with its author, any other the comment.
  const found: Found = {
    id: url,
    headline: `Found a post in r/${subreddit}`,
    where: `r/${subreddit}`,
    url,
    title,
    text: withoutTitle(body, title).slice(0, LONGEST_BODY),
    reason: post.targetReason,
    ...(isRoot
      ? { note: author && `by u/${author}` }
      : {
          comment: {
            author: comment ? `u/${comment.author}` : '',
            text: comment?.text || '(no comment to reply to)',
          },
        }),
  };
  return {
    found,
    async write() {
      // A post without a body is described by its title. For an answer to the post itself the
      // comment text is empty, even if a comment happened to match the index.
      const wishes = { postContext: body || title, targetCommentText: isRoot ? '' : (comment?.text ?? '') };
      const { reply: text } = await tarvo.generateTrialRedditReply({ ob: about(), ...wishes });
      return { text };
    },
    publish: (replyText) =>
      tarvo.executeTrialRedditReply({ postUrl: url, target, replyText, agentId, subreddit }),
  };
}

async function onX(skipped: string[]): Promise<Subject> {
  const { tweet } = valueOrThrow(await tarvo.findTrialTweet(about({ trialSkipTweetIds: skipped })));
  const { id, url, author, text: tweetText } = tweet;
  const { agentId } = editor.agent;
  return {
    found: { id, headline: `Found a tweet by @${author}`, where: `@${author}`, url, text: tweetText },
    async write() {
      // The reason travels along with the text, so that the card can say why the AI skipped this
      // tweet.
      const { reply: text, reason } = await tarvo.generateTrialReply({ ob: about(), tweetText, author });
      return { text, reason };
    },
    publish: (replyText) => tarvo.executeTrialReply({ tweetUrl: url, replyText, agentId, author }),
  };
}

async function onThreads(skipped: string[]): Promise<Subject> {
  // `skipped` goes out under a field name of its own for each site; about() adds it to the
  // settings of the agent.
  const { post } = valueOrThrow(await tarvo.findTrialThreadsPost(about({ trialSkipThreadIds: skipped })));
  const { id, url, author, text: postText } = post;
  const { agentId } = editor.agent;
  return {
    found: { id, headline: `Found a post by @${author}`, where: `@${author}`, url, text: postText },
    async write() {
      const answer = await tarvo.generateTrialThreadsReply({ ob: about(), postText, author });
      return { text: answer.reply, reason: answer.reason };
    },
    publish: (replyText) => tarvo.executeTrialThreadsReply({ postUrl: url, replyText, agentId, author }),
  };
}

async function onLinkedIn(skipped: string[]): Promise<Subject> {
  const { post } = valueOrThrow(
    await tarvo.findTrialLinkedInComment(about({ trialSkipLinkedinIds: skipped })),
  );
  // The site calls it `postId`; as `id` in `found` it also makes the "Find different post" button
  // appear.
  const { postId: id, url, author, text: postText, keyword } = post;
  const { agentId } = editor.agent;
  return {
    found: { id, headline: `Found a post by ${author}`, where: author, url, text: postText },
    async write() {
      // The keyword that led to the post helps to write the comment, but is not needed to publish
      // it.
      const wishes = { ob: about(), postText, author, keyword };
      const { comment: text, reason } = await tarvo.generateTrialLinkedInComment(wishes);
      return { text, reason };
    },
    publish: (commentText) =>
      tarvo.executeTrialLinkedInComment({ postUrl: url, commentText, agentId, author }),
  };
}

async function onInstagram(skipped: string[]): Promise<Subject> {
  const { post } = valueOrThrow(
    await tarvo.findTrialInstagramPost(about({ trialSkipInstagramIds: skipped })),
  );
  // The hashtag is used three times: in the headline, for writing, and again for publishing.
  const { id, url, author, caption, hashtag } = post;
  const { agentId } = editor.agent;
  return {
    found: {
      id,
      headline: `Found a post by @${author} on #${hashtag}`,
      where: `@${author}`,
      url,
      text: caption,
    },
    async write() {
      const wishes = { ob: about(), caption, author, hashtag };
      return { text: (await tarvo.generateTrialInstagramComment(wishes)).comment };
    },
    // Wrapped in withReason(), as for Facebook, so a failure explained in `reason` does not reach
    // the user as an empty message.
    publish(commentText) {
      const more = { postId: id, hashtag };
      return withReason(
        tarvo.executeTrialInstagramComment({ postUrl: url, commentText, agentId, author, ...more }),
      );
    },
  };
}

async function onFacebook(skipped: string[]): Promise<Subject> {
  const { post } = valueOrThrow(await tarvo.findTrialFacebookPost(about({ trialSkipFacebookKeys: skipped })));
  const { id, url, author, text: postText, source, isReel } = post;
  const { agentId } = editor.agent;
  return {
    found: {
      id,
      headline: `Found a post by ${author} via "${source}"`,
      where: author,
      url,
      text: postText,
    },
    async write() {
      const wishes = { ob: about(), postText, author, source };
      return { text: (await tarvo.generateTrialFacebookComment(wishes)).comment };
    },
    publish(commentText) {
      // The id goes back as `postKey`. `isReel` matters for publishing alone and is not given to
      // the writer.
      const more = { postKey: id, source, isReel };
      return withReason(
        tarvo.executeTrialFacebookComment({ postUrl: url, commentText, agentId, author, ...more }),
      );
    },
  };
}

/**
 * A `limit` of 'site' stands for the limit of the site itself, a number for a shorter one shown
 * beside the length. Reddit and Threads set none, so their length stands alone.
 */
export const replies: Partial<Record<PlatformKey, Kind>> = {
  'reddit-reply': replying('Reddit', {
    intro:
      'Your agent browses your subreddits, finds a post worth engaging with, and generates a reply to a specific comment.',
    searching: 'Browsing your subreddits for a post worth replying to...',
    begin: onReddit,
    publishing: {
      button: 'Reply on Reddit →',
      hint: 'This will open your browser and post the reply',
      // For Reddit, `where` is the community and not a person, so the default "Replying to
      // r/webdev..." would read wrongly. This gives "Posting your Reddit reply in r/webdev...".
      doing: (where) => `Posting your Reddit reply in ${where}...`,
      done: (where) => `Replied in ${where}`,
      failed: 'Reply failed',
    },
  }),
  'twitter-reply': replying('X', {
    intro: 'Your agent opens the browser, finds a real tweet, and generates a reply.',
    searching: 'Opening browser and searching for a tweet...',
    limit: 'site',
    begin: onX,
    namesModel: true,
  }),
  'threads-reply': replying('Threads', {
    intro: 'Your agent searches recent Threads posts and generates a reply.',
    searching: 'Searching recent Threads posts...',
    begin: onThreads,
    publishing: {
      button: 'Reply on Threads →',
      hint: 'This will open your browser and post the reply',
      doing: (who) => `Replying to ${who} on Threads...`,
      done: (who) => `Replied to ${who} on Threads`,
      failed: 'Reply failed',
    },
  }),
  'linkedin-comment': commenting('LinkedIn', {
    intro: 'Your agent searches LinkedIn for a relevant post and generates a comment.',
    searching: 'Searching LinkedIn for a post to comment on...',
    limit: 200,
    begin: onLinkedIn,
  }),
  instagram: commenting('Instagram', {
    intro: 'Your agent opens the browser, finds a real Instagram post, and generates a comment.',
    searching: 'Opening browser and searching Instagram...',
    limit: 150,
    begin: onInstagram,
    namesModel: true,
  }),
  facebook: commenting('Facebook', {
    intro: 'Your agent opens the browser, finds a real Facebook post, and generates a comment.',
    searching: 'Opening browser and searching Facebook...',
    limit: 200,
    begin: onFacebook,
    namesModel: true,
  }),
};

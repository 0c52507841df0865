// Publishes a reply below a post or a comment, and records what the agent must remember of it.

import type { Publisher, PublishItem, Work } from '../../engine/engine.ts';
import type { AgentState, DraftContext, RedditReplyConfig, ThreadNode } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { ANSWERED_PERSON_REST_MS, isDrafted } from '../common/common.ts';
import { forgetPost, postKey, recordReply, type State, subredditKey, undoReply } from './state.ts';
import { mentionsProduct } from './writing.ts';

/** Sends and finds replies, the same for every agent that answers on Reddit. */
export const replying: Pick<Publisher<object, AgentState>, 'site' | 'send' | 'find'> = {
  site: 'reddit',
  async send({ page, gate }, { context }, outgoing, own) {
    // True only for the trigger 'run'. Sending on any other trigger passes false.
    const mustBeSure = gate.trigger === 'run';
    await reddit.executeReply(page, context.postUrl ?? '', targetOf(context), outgoing, { own, mustBeSure });
    return {};
  },
  async find({ page }, { context }, { text, since, account }) {
    const comment = await reddit.findRecentReply(page, context.postUrl ?? '', account, text, since);
    // A string is an outcome without a comment and goes back unchanged. It has to be handled
    // before `at` is read, because strings have a method of that name: the comparison below would
    // be false and the result would look like a reply that was found.
    if (typeof comment === 'string') return comment;
    // A time of 0 means that the comment was found but its time is not known, so the result is an
    // empty object rather than a date in 1970. The comparison also keeps out NaN, on which
    // toISOString would throw.
    return comment.at > 0 ? { postedAt: new Date(comment.at).toISOString() } : {};
  },
};

export const publisher: Publisher<RedditReplyConfig, State> = {
  ...replying,
  // The target is the post's id where the address yields one, so that two spellings of an address
  // count as one post; otherwise it is the address without parameters. `earlier` has to build its
  // keys the same way, or past replies would not be recognised. The person is whoever gets the
  // answer: the commenter, or the poster for a reply to the post itself.
  answers: (context) => ({
    target: reddit.postIdOf(context.postUrl) ?? postKey(context.postUrl),
    person: personIn(context.targetKind === 'comment' ? context.targetCommentAuthor : context.postAuthor),
    personRest: ANSWERED_PERSON_REST_MS,
  }),

  recordSent: (state, item, at, work) => recordReply(state, factsOf(item, work), at),
  // Takes back what recordSent counted, and needs the same item and settings for that: factsOf
  // derives the community and the product mention from them again. With 3 replies of which 1 names
  // the product, undoing that one leaves 2 and 0. The post itself is forgotten only if the work is
  // not drafted; a drafted one stays on record and is not offered again.
  undoSent(state, item, work) {
    undoReply(state, factsOf(item, work));
    if (!isDrafted(work)) forgetPost(state, item.context.postUrl);
  },
  // Rebuilds both lists from the stored state. The last entry of a logged thread is the person who
  // was answered, which relies on the order that `conversation` writes. If a person occurs more
  // than once, the entry furthest down the log gives the time. Entries without a person,
  // AutoModerator included, share the key ''.
  earlier: ({ repliedThreadUrls, log }) => ({
    targets: Object.fromEntries(
      Object.entries(repliedThreadUrls).map(([url, at]) => [reddit.postIdOf(url) ?? url, at]),
    ),
    people: Object.fromEntries(log.map(({ thread, at }) => [personIn(thread?.at(-1)?.author) ?? '', at])),
  }),

  entry({ content: reply, context }) {
    const { postUrl, title, targetCommentText } = context;
    const isForComment = context.targetKind === 'comment';
    // The address is stored without parameters, in the same form as the keys of repliedThreadUrls.
    return {
      type: 'reply',
      subreddit: placeOf(context),
      title,
      url: postKey(postUrl),
      reply,
      targetKind: isForComment ? 'comment' : 'root',
      targetComment: isForComment ? targetCommentText : undefined,
      thread: conversation(context),
    };
  },
};

/** AutoModerator opens threads in all communities, and is no person to be left alone. */
const personIn = (author: string | undefined) =>
  reddit.sameUser(author ?? '', 'AutoModerator') ? undefined : author;

const placeOf = ({ subreddit, postUrl: url }: DraftContext) => subredditKey({ subreddit, url });

function factsOf({ content, context }: PublishItem, { persona, config }: Work<RedditReplyConfig>) {
  // Only these two fields decide whether a reply counts as a mention. recordSent and undoSent both
  // come through here, so they judge the same text alike.
  const product = { productDesc: persona.productDesc, mentionPhrase: config.mentionPhrase };
  return {
    url: context.postUrl,
    subreddit: placeOf(context),
    mentionsProduct: mentionsProduct(content, product),
  };
}

function targetOf(context: DraftContext): reddit.CommentTargetRef {
  const { targetKind: kind, targetCommentIndex: index, targetCommentUrl: url } = context;
  return { kind, index, url, author: context.targetCommentAuthor, text: context.targetCommentText };
}

function conversation(context: DraftContext): ThreadNode[] {
  const { postAuthor, postText = '', targetCommentAuthor, targetCommentText = '' } = context;
  // An unknown poster becomes '' instead of the text "u/undefined".
  const root: ThreadNode = { role: 'root', author: postAuthor ? `u/${postAuthor}` : '', text: postText };
  // The text being answered has to stay last, because `earlier` reads the person from the end of
  // the list.
  return context.targetKind === 'comment'
    ? [root, { role: 'parent', author: `u/${targetCommentAuthor}`, text: targetCommentText }]
    : [root];
}

// Brings out what the user approved: posts, and replies to people who commented on them.

import type { PageWork, Publication, PublishItem, PublishResult } from '../../engine/engine.ts';
import type { DraftContext, RedditPostConfig } from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { confirmAccount, publishOnce, say } from '../common/common.ts';
import { bringOutReply } from '../reddit-reply/reddit-reply.ts';
import { changeState, enterPublished, placeKey, type State } from './state.ts';
import { researchFresh } from './study.ts';
import { validateDraft } from './validation.ts';
import { enterVerdict } from './watch-state.ts';

/**
 * An item of any type but `post` is handled as a reply, both when it is published and when it is
 * recorded.
 */
export const publication: Publication<RedditPostConfig, State> = {
  publish: (work, item) => (item.type === 'post' ? publishPost(work, item) : publishReply(work, item)),

  canFind: () => true,

  record(state, agent, { type, title: ownTitle, content, context }, at) {
    const subreddit = placeKey(context.subreddit);
    const { postUrl: url = '', author } = context;
    // Replies leave before the state is touched: they neither start the rest of the community nor
    // add a post to watch.
    if (type !== 'post') return { type, author, reply: content, subreddit, url, repliedToUrl: url, at };
    const title = context.title || ownTitle || '';
    const { linkedRedditDmAgentId = '' } = agent;
    // The time comes from `at` and not from the clock, so that the rest of the community and the
    // watched post start at the same moment as the log entry.
    const now = Date.parse(at);
    // Without this check, a draft that names no community would store a time under an empty key.
    if (subreddit) state.lastPublishedBySubreddit[subreddit] = now;
    enterPublished(state, { url, subreddit, title, body: content, linkedRedditDmAgentId }, now);
    return { type, topic: context.topic || title, title, post: content, subreddit, url, at };
  },
};

/** Refusals that only another draft, another setting or the user can mend. */
const refused = (error: string): PublishResult => ({ ok: false, reason: 'withheld', error });

async function publishPost(work: PageWork<RedditPostConfig>, item: PublishItem): Promise<PublishResult> {
  const { page, config } = work;
  const { content: body, context, _firstAttemptAt: firstAttemptAt } = item;
  const { researchAt: researchedAt, rulesLoaded, linkPolicy, productUrl, flairRequired } = context;
  const { flairId, flairName } = context;
  const title = (item.title || context.title || '').replace(/\s+/g, ' ').trim();
  const subreddit = reddit.subredditName(context.subreddit ?? '');
  // What can be judged from the draft alone comes first, so that a hopeless one is refused before
  // the browser is used.
  if (!subreddit || !researchFresh({ researchedAt, rulesLoaded, linkPolicy })) return refused(OLD_STUDY);
  const draft = { title, content: body, flairId, flairName };
  // Checked against the policy and product address that were stored with the draft, not against
  // the present settings.
  const { errors } = validateDraft(draft, { linkPolicy, productUrl, flairRequired });
  if (errors.length > 0) return refused(errors.join(' '));

  // The page may show anything yet.
  await reddit.findAccount(page).catch(() => undefined);
  // A failure of `findAccount` above is ignored on purpose: this call is the one that decides
  // whether the right account is signed in.
  const account = await confirmAccount(work, 'reddit', config.redditUsername);
  const { eligible, reason } = await reddit.checkAccountEligibility(page, account);
  if (!eligible) return refused(reason === 'low-karma' ? LOW_KARMA : TOO_NEW);

  const post = { subreddit, title, body, flairName };
  const result = await publishOnce<State>(work, {
    text: `${title}\n\n${body}`,
    isReviewed: true,
    firstAttemptAt,
    platform: 'reddit',
    account,
    changeState,
    // Takes the place of the community before sending, and returns the function that gives it
    // back. If the community had no earlier post, giving back deletes the key; otherwise the
    // earlier time returns, so that its rest goes on as before.
    enter(state, at) {
      // A run that is cut off now may have filled the place.
      const key = placeKey(subreddit);
      const before = state.lastPublishedBySubreddit[key];
      const now = Date.parse(at);
      state.lastPublishedBySubreddit[key] = now;
      return ({ lastPublishedBySubreddit: last }) => {
        // A different time means that something else has filled the place since, and that entry
        // must stay.
        if (last[key] !== now) return;
        if (before) last[key] = before;
        else delete last[key];
      };
    },
    send: async (outgoing) => ({ postUrl: await reddit.submitPost(page, post, outgoing) }),
    // Looks for the post among the account's own recent ones, so that an attempt with an unknown
    // end can be recognised as posted instead of being sent twice.
    async find(since) {
      const postUrl = await reddit.findRecentOwnPost(page, account, post, since);
      return postUrl ? { postUrl, alreadyPosted: true } : undefined;
    },
  });
  // Also runs for a post that was only found again, since that result has an address too.
  if (result.ok && result.postUrl) await lookAtPost(work, result.postUrl, { ...post, subreddit });
  return result;
}

/** Some posts are gone, or held back, before anybody has seen them. */
async function lookAtPost(
  work: PageWork<RedditPostConfig>,
  url: string,
  { subreddit, title, body }: reddit.NewPost,
): Promise<void> {
  const { page, stateFile } = work;
  // The post is already out, so an error in here must not turn a successful publication into a
  // failed one.
  try {
    await reddit.returnToPost(page, url);
    const verdict = await reddit.readModeration(page);
    if (verdict.status === 'active') return;
    // The post is entered before the verdict, which refers to it by its address. Both happen in
    // one change, so the state is not stored with only one of them.
    changeState(stateFile, (state) => {
      const linkedRedditDmAgentId = '';
      enterPublished(state, { url, subreddit: placeKey(subreddit), title, body, linkedRedditDmAgentId });
      enterVerdict(state, url, verdict);
    });
    const what =
      verdict.status === 'removed'
        ? 'Reddit took the post down right away'
        : `The moderators of r/${subreddit} look at the post before anybody else sees it`;
    say(work, `${what}: “${verdict.message}”.`, 'warn');
  } catch {
    // It is looked at again in two hours.
  }
}

async function publishReply(work: PageWork<RedditPostConfig>, item: PublishItem): Promise<PublishResult> {
  const { content: text, context, _firstAttemptAt: firstAttemptAt } = item;
  const url = context.postUrl ?? '';
  await reddit.openPost(work.page, url);
  const account = await confirmAccount(work, 'reddit', work.config.redditUsername);
  // Only an explicit `automatic: true` makes a reply count as not reviewed; a draft without that
  // field counts as reviewed.
  const reply = { url, to: targetOf(context), text, isReviewed: context.automatic !== true, firstAttemptAt };
  // Whom it answers was crossed off when it was drafted.
  const enter = () => () => {};
  return bringOutReply<State>(work, { ...reply, skipIfOwnerReplied: true }, { account, changeState, enter });
}

/**
 * Passes on the index, author and text of the comment together, just as the draft stored them.
 * Fields that the draft lacks stay undefined.
 */
function targetOf(context: DraftContext): reddit.CommentTargetRef {
  const { targetCommentIndex: index, targetCommentAuthor: author, targetCommentText: text } = context;
  return { kind: 'comment', index, author, text };
}

/**
 * These texts may stand below the functions that use them, because those functions run only after
 * the whole module has been loaded. Used while the module loads, they would throw.
 */
const OLD_STUDY =
  'Subreddit research is older than 30 days or predates verified rule research. Generate a fresh draft before posting.';
const LOW_KARMA = 'Reddit account karma is below the safe posting threshold.';
const TOO_NEW = 'Reddit account is too new for safe automated posting.';

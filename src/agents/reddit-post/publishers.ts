// Publishes what the user approved: posts, and replies to people who commented on them.

import type { PageWork, Publisher, PublishItem } from '../../engine/engine.ts';
import { type Agent, DAY, type RedditPostConfig } from '../../shared/shared.ts';
import { reddit, SendError } from '../../sites/sites.ts';
import { say } from '../common/common.ts';
import { replying } from '../reddit-reply/reddit-reply.ts';
import { normalizeProductUrl } from './links.ts';
import { changeState, placeKey, recordPublished, type State } from './state.ts';
import { researchFresh } from './study.ts';
import { validateDraft } from './validation.ts';
import { recordVerdict } from './watch-state.ts';

const PLACE_REST_MS = 7 * DAY;

export const postPublisher: Publisher<RedditPostConfig, State> = {
  site: 'reddit',
  answers: ({ subreddit }) => ({ target: placeTarget(placeKey(subreddit)), targetRest: PLACE_REST_MS }),

  async send(work, item, outgoing, account) {
    const { page, config } = work;
    const post = checked(item, config);
    const { eligible, reason } = await reddit.checkAccountEligibility(page, account);
    if (!eligible) throw refusal(reason === 'low-karma' ? LOW_KARMA : TOO_NEW);
    const postUrl = await reddit.submitPost(page, post, outgoing);
    await lookAtPost(work, postUrl, post);
    return { postUrl };
  },
  find: ({ page }, item, { text: body, since, account }) =>
    reddit.findRecentOwnPost(page, account, { ...postOf(item), body }, since),

  recordSent(state, { context }, at) {
    state.lastPublishedBySubreddit[placeKey(context.subreddit)] = Date.parse(at);
  },
  undoSent(state, { context }) {
    delete state.lastPublishedBySubreddit[placeKey(context.subreddit)];
  },
  recordConfirmed(state, item, { postUrl: url = '' }, { config: { linkedRedditDmAgentId } }) {
    recordPublished(state, {
      ...postOf(item),
      subreddit: placeKey(item.context.subreddit),
      url,
      linkedRedditDmAgentId,
    });
  },
  entry(item, { postUrl: url = '' }) {
    const { title, body: post } = postOf(item);
    const subreddit = placeKey(item.context.subreddit);
    return { type: 'post', topic: item.context.topic || title, title, post, subreddit, url };
  },
};

export const replyPublisher: Publisher<RedditPostConfig, State> = {
  ...replying,
  // Each person gets one answer below each post, even if they got one elsewhere.
  answers: ({ postUrl, targetCommentAuthor }) => ({
    person:
      targetCommentAuthor && `${reddit.userName(targetCommentAuthor)} below ${reddit.postIdOf(postUrl)}`,
  }),
  async send(work, item, outgoing, account) {
    try {
      return await replying.send(work, item, outgoing, account);
    } catch (error) {
      // The user has answered by hand, so the draft is no longer needed.
      if (error instanceof SendError && error.code === 'already-answered')
        return { skipped: 'owner_already_replied' };
      throw error;
    }
  },
  earlier: ({ lastPublishedBySubreddit }) => ({
    targets: Object.fromEntries(
      Object.entries(lastPublishedBySubreddit).map(([key, at]) => [
        placeTarget(key),
        new Date(at).toISOString(),
      ]),
    ),
  }),
  entry({ content: reply, context }) {
    const { postUrl: url, author } = context;
    return { type: 'reply', author, reply, subreddit: placeKey(context.subreddit), url, repliedToUrl: url };
  },
};

const placeTarget = (key: string) => `r/${key}`;

type Text = Pick<PublishItem, 'title' | 'content' | 'context'>;

function postOf({ title, content: body, context }: Text): reddit.NewPost {
  return {
    subreddit: reddit.subredditName(context.subreddit ?? ''),
    title: (title || context.title || '').replace(/\s+/g, ' ').trim(),
    body,
    flairName: context.flairName,
  };
}

/**
 * How a draft breaks the rules of its community, as sentences. The user may have changed the product's
 * address since it was written.
 */
export function flawsOf(item: Text, { productUrl: present }: Pick<Agent, 'productUrl'>): string {
  const { content, context } = item;
  const { linkPolicy, productUrl: then = '', flairRequired, flairId } = context;
  const draft = { ...postOf(item), content, flairId };
  const isUsed = (address: string) => `${draft.title}\n${content}`.includes(normalizeProductUrl(address));
  const productUrl = then && isUsed(then) ? then : present || then;
  return validateDraft(draft, { linkPolicy, productUrl, flairRequired }).errors.join(' ');
}

/** The post to send. Throws when its study is too old, or it breaks the rules of its community. */
function checked(item: PublishItem, config: RedditPostConfig): reddit.NewPost {
  const { researchAt: researchedAt, rulesLoaded, linkPolicy } = item.context;
  const post = postOf(item);
  if (!post.subreddit || !researchFresh({ researchedAt, rulesLoaded, linkPolicy })) throw refusal(OLD_STUDY);
  const flaws = flawsOf(item, config);
  if (flaws) throw refusal(flaws);
  return post;
}

/** An error that only another draft, another setting or the user can solve. */
const refusal = (error: string) => new SendError(error, 'withheld');

/** Checks a new post right away: some are removed, or held for the moderators, before anybody sees them. */
async function lookAtPost(
  work: PageWork<RedditPostConfig>,
  url: string,
  { subreddit, title, body }: reddit.NewPost,
): Promise<void> {
  const { page, stateFile, config } = work;
  try {
    await reddit.returnToPost(page, url);
    const verdict = await reddit.readModeration(page);
    if (verdict.status === 'active') return;
    const { linkedRedditDmAgentId } = config;
    changeState(stateFile, (state) => {
      recordPublished(state, { url, subreddit: placeKey(subreddit), title, body, linkedRedditDmAgentId });
      recordVerdict(state, url, verdict);
    });
    const what =
      verdict.status === 'removed'
        ? 'Reddit took the post down right away'
        : `The moderators of r/${subreddit} look at the post before anybody else sees it`;
    say(work, `${what}: “${verdict.message}”.`, 'warn');
  } catch {
    // The regular check in two hours covers it.
  }
}

const OLD_STUDY =
  'Subreddit research is older than 30 days or predates verified rule research. Generate a fresh draft before posting.';
const LOW_KARMA = 'Reddit account karma is below the safe posting threshold.';
const TOO_NEW = 'Reddit account is too new for safe automated posting.';

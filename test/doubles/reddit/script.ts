// Answers the requests of the pages' script.

import type { SiteAnswer, SiteRequest } from '../sites.ts';
import { commentCard, commentList } from './cards.ts';
import { communities } from './communities.ts';
import { type Comment, type Post, postUrl, type Sort } from './content.ts';
import { html } from './markup.ts';
import type { Visitor } from './pages.ts';
import type { RedditDouble } from './reddit.ts';

export function answerScript(
  reddit: RedditDouble,
  { url, body }: SiteRequest,
  visitor: Visitor,
): SiteAnswer | Promise<SiteAnswer> {
  const { posts } = reddit;
  // Comes before the login check, since visitors without a name may load comments too.
  if (url.pathname === '/svc/comments') {
    const { post: id, parent, sort, from } = Object.fromEntries(url.searchParams);
    const post = posts.find((other) => other.id === id);
    // An address can only carry an empty text for "no parent", while answers to the post have
    // `undefined` there. Without the conversion, `answers` would find none of them.
    const part = { parent: parent || undefined, sort: sort as Sort, from: Number(from) };
    return post && `${html`${commentList(post, visitor.votes, part)}`}`;
  }
  if (!visitor.name) return { status: 403, body: 'Log in to do that.' };
  const order = JSON.parse(body);
  if (url.pathname === '/svc/comment') return storeComment(reddit, visitor, order);
  if (url.pathname === '/svc/post') return storePost(reddit, visitor, order);
  if (url.pathname === '/svc/join') {
    if (order.join) visitor.joined.add(order.name);
    else visitor.joined.delete(order.name);
  }
  if (url.pathname === '/svc/vote') {
    // Posts and comments can be searched together because their ids come from the same counter.
    const things = [...posts, ...posts.flatMap(({ comments }) => comments)];
    const thing = things.find(({ id }) => id === order.id);
    // Replaces the visitor's earlier vote instead of adding to it. At a score of 11 that includes
    // their vote of 1, a change to -1 adds -1 - 1 = -2 and gives 9. The new vote must be stored
    // afterwards, or the difference would be 0.
    if (thing) thing.score += order.vote - (visitor.votes.get(order.id) ?? 0);
    visitor.votes.set(order.id, order.vote);
  }
  // Joining and voting end here, with nothing to send back.
  return { status: 204 };
}

const TOO_MUCH = {
  status: 400,
  body: 'You are doing that too much. Take a break and try again in a few minutes.',
};

/** Answers with the address of the post, or with the reason why it was refused. */
async function storePost(
  { posts, trouble, thinks, newId }: RedditDouble,
  { name = '' }: Visitor,
  order: Pick<Post, 'subreddit' | 'title' | 'text' | 'flair'>,
): Promise<SiteAnswer> {
  // The troubles are read after the wait, so a flag that is set in the meantime still takes
  // effect.
  await new Promise((resolve) => setTimeout(resolve, thinks));
  if (trouble.writesTooMuch) return TOO_MUCH;
  const place = communities.find((community) => community.name === order.subreddit);
  if (place?.needsFlair && !order.flair) return { status: 400, body: 'Your post must contain post flair.' };
  // Looks like success to the page, but nothing has been stored.
  if (trouble.loses === 'comment') return '';
  // The order is spread first, so that the fields below win over fields of the same name in the
  // request.
  const post: Post = {
    ...order,
    id: newId(),
    author: name,
    created: Date.now(),
    score: 1,
    marks: [],
    comments: [],
    sort: 'best',
    notice: trouble.notice,
  };
  posts.push(post);
  // The post is already stored at this point, so trying again after the 504 creates a second one.
  return trouble.loses === 'answer' ? { status: 504 } : postUrl(post);
}

/** Answers with the comment as the page shows it, or with the reason why it was refused. */
async function storeComment(
  { posts, trouble, thinks, newId }: RedditDouble,
  { name = '', votes }: Visitor,
  order: { post: string; parent?: string; text: string; by: 'keys' | 'button' },
): Promise<SiteAnswer> {
  await new Promise((resolve) => setTimeout(resolve, thinks));
  if (trouble.writesTooMuch) return TOO_MUCH;
  // Refuses only what was sent with the keyboard; the same text sent with the button goes through.
  if (trouble.loses === 'keys' && order.by === 'keys') return { status: 400 };
  const post = posts.find(({ id }) => id === order.post);
  // The post may have been locked after the visitor opened its page with the composer.
  if (!post || post.marks.includes('locked')) return { status: 400, body: 'This post takes no comments.' };
  if (trouble.loses === 'comment') return '';
  const { parent, text } = order;
  const comment: Comment = { id: newId(), author: name, text, created: Date.now(), score: 1, parent };
  post.comments.push(comment);
  // This and the next trouble come after the comment was stored, so it is there when the page is
  // loaded again.
  if (trouble.loses === 'answer') return { status: 504 };
  if (trouble.loses === 'truth') return { status: 500, body: 'Something went wrong.' };
  return `${commentCard(post, comment, votes)}`;
}

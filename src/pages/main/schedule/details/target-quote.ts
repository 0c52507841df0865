// Shows the post that a planned reply answers.

import { html, nothing } from 'lit-html';
import { followLink } from '../../follow-link.ts';
import type { EventOf } from './frame.ts';

type Context = EventOf<'scheduled-post'>['context'];

/**
 * Adds the prefix only if it is missing: both "sam" and "u/sam" become "u/sam".
 */
const named = (prefix: string, name: string) => (name.startsWith(prefix) ? name : prefix + name);

/**
 * The author of a comment comes first, just as the comment's text does in the quote, so that name
 * and text belong together. The result is empty if no name is known.
 */
function personIn(context: Context): string {
  const { targetCommentText, targetCommentAuthor, targetKind, postAuthor, author, subreddit } = context;
  if (targetCommentText && targetCommentAuthor) return named('u/', targetCommentAuthor);
  if (targetKind === 'root' && postAuthor) return named('u/', postAuthor);
  return author || (subreddit ? named('r/', subreddit) : '');
}

export function targetQuote(context: Context) {
  const url = context.tweetUrl || context.postUrl;
  const text = context.targetCommentText || context.postText || context.tweetText;
  const person = personIn(context);
  // Either one is enough for the section; a missing text leaves the paragraph empty.
  if (!text && !person) return nothing;
  return html`<section class="earlier quoted">
    <h4>Replying to ${person}${
      url ? html` · <button class="link" @click=${() => followLink(url)}>view target ↗</button>` : nothing
    }</h4>
    <p>${text}</p>
  </section>`;
}

// What programs can change about a draft: its text, and for a post also the title and flair.

import type { Agent, PayloadOf, PendingDraft } from '../../shared/shared.ts';
import { EMPTY_TEXT, type Input, RouteError } from '../route.ts';

type Patch = PayloadOf<'patch-pending-item'>['patch'];

const LONGEST_TITLE = 300;

/** Throws a message about anything invalid. `agent` is only called if the answer depends on it. */
export function draftPatch(draft: PendingDraft, input: Input, agent: () => Agent): Patch {
  const content = textIn(input, 'content');
  const title = textIn(input, 'title');
  const flair = textIn(input, 'flairName');
  if (content === undefined && title === undefined && flair === undefined) {
    throw refusal('Provide content, title, and/or flairName.');
  }
  // On Reddit, a post can have a title and nothing else.
  if (content?.trim() === '' && agent().platform !== 'reddit-post') throw refusal(EMPTY_TEXT);
  const { options, selectedOption = 0 } = draft;
  return {
    content,
    // The new text also replaces the chosen version of the post.
    options:
      content === undefined ? undefined : options?.map((one, at) => (at === selectedOption ? content : one)),
    title: title === undefined ? undefined : titleFor(draft, title.trim()),
    ...(flair !== undefined && flairFor(draft, flair.trim(), agent())),
  };
}

function titleFor({ type }: PendingDraft, title: string): string {
  if (type !== 'post') throw refusal('Only original posts have editable titles.');
  if (!title) throw refusal('Title cannot be empty.');
  if (title.length > LONGEST_TITLE) throw refusal(`Reddit titles cannot exceed ${LONGEST_TITLE} characters.`);
  return title;
}

function flairFor({ type, context }: PendingDraft, name: string, { platform }: Agent) {
  if (platform !== 'reddit-post' || type !== 'post') {
    throw refusal('Only Reddit original posts have editable flair.');
  }
  const { allowedFlairs = [], flairRequired } = context;
  if (!name) {
    if (flairRequired) throw refusal('This subreddit requires flair. Choose an allowed flair.');
    return { flairId: '', flairName: '' };
  }
  const flair = allowedFlairs.find((one) => one.name.toLowerCase() === name.toLowerCase());
  if (flair) return { flairId: flair.id, flairName: flair.name };
  throw refusal(
    allowedFlairs.length > 0
      ? `Choose an allowed flair: ${allowedFlairs.map((one) => one.name).join(', ')}`
      : 'No selectable flair was found during subreddit research. Refresh the Reddit Post research first.',
  );
}

function textIn(input: Input, name: string): string | undefined {
  const value = input[name] ?? undefined;
  if (value === undefined || typeof value === 'string') return value;
  throw refusal(`"${name}" must be a text.`);
}

const refusal = (error: string) => new RouteError(400, error);

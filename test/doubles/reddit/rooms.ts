// Conversations between two people, on the site's chat host.

import { setTimeout as think } from 'node:timers/promises';
import type { SiteAnswer, SiteRequest } from '../sites.ts';
import { html } from './markup.ts';
import { page, type Visitor } from './pages.ts';
import type { RedditDouble } from './reddit.ts';

/** The opposite of `accountId`. */
const nameOf = (id: string) => Buffer.from(id.replace('t2_', ''), 'hex').toString();

/**
 * The id holds the name as hexadecimal bytes: `t2_626f62` gives `bob`. As accountId converts names
 * to lower case first, the original spelling does not come back. The trouble `person` opens the
 * room of somebody else, here `bob_else`.
 */
export function chatPage({ trouble }: RedditDouble, visitor: Visitor, id = ''): string {
  const person = trouble.chat === 'person' ? `${nameOf(id)}_else` : nameOf(id);
  return page(
    visitor,
    'Chat',
    html`<rs-current-user display-name="${visitor.name}"></rs-current-user>
      <rs-room data-person="${person}" data-name="${visitor.name}" data-trouble="${trouble.chat ?? ''}"></rs-room>`,
  );
}

export async function answerChat(
  { letters, closed, trouble, thinks }: RedditDouble,
  { url, method, body }: SiteRequest,
  name = '',
): Promise<SiteAnswer> {
  // The path starts with a slash, so the first element is empty and index 3 is the third segment.
  const person = decodeURIComponent(url.pathname.split('/')[3]);
  await think(thinks);
  const json = (answer: unknown) => ({
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(answer),
  });
  if (method !== 'POST') {
    // `closed` holds names in lower case, hence the conversion.
    return json({ isClosed: closed.has(person.toLowerCase()), messages: letters.between(name, person) });
  }
  // Only sending gets this far, so messages can still be read during this trouble.
  if (trouble.writesTooMuch) return { status: 429, body: 'You are doing that too much. Try again later.' };
  return json(letters.write(name, person, JSON.parse(body).text));
}

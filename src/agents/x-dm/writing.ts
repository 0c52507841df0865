// Writes the first message to a person on X.

import type { Work } from '../../engine/engine.ts';
import { material, oneLine } from '../../generation/generation.ts';
import type { XDmConfig } from '../../shared/shared.ts';
import type { x } from '../../sites/sites.ts';
import { firstMessageRules, type ProspectingServices, writeMessage } from '../prospecting/prospecting.ts';
import { kind } from './state.ts';

/**
 * Everything in `profile` may be missing; `question` leaves out whatever is not there.
 */
export interface Recipient {
  handle: string;
  profile: Partial<x.XProfile>;
  /** The post that led to the person. */
  post?: string;
  /** Why they fit. */
  reasoning: string;
}

const APPROACH = {
  setting:
    'You write a first direct message to a stranger on X. It lands in their message requests, where they see its beginning and decide whether to open it.',
  greeting: '"Hey", "Hey {their first name}", or no greeting at all.',
};

/** Returns the result of `writeMessage`. */
export function writeTo(
  work: Work<XDmConfig> & Pick<ProspectingServices, 'chat'>,
  recipient: Recipient,
): Promise<string | undefined> {
  // The rules and `writeMessage` get the same object, so both work with the same `kind`.
  const own = { ...work, kind };
  return writeMessage(
    own,
    { system: firstMessageRules(own, APPROACH), user: question(recipient) },
    { recipient: `@${recipient.handle}`, maxChars: work.config.dmMaxChars },
  );
}

/**
 * Builds the user part of the prompt from the facts that are known. With a `post` the message is
 * about that post; without one, the model picks its subject from the recent posts.
 */
function question({ handle, profile, post, reasoning }: Recipient): string {
  const { name, bio, recentTweets = [] } = profile;
  // Keeps the post from being listed a second time among the others. Only the first 60 characters
  // are compared, so a copy that was cut off at 100 characters still matches; `oneLine` on both
  // sides makes line breaks irrelevant.
  const others = recentTweets
    .map(oneLine)
    .filter((text) => !post || !oneLine(post).startsWith(text.slice(0, 60)));
  // Missing facts become falsy entries, which the filter below removes, so no empty label reaches
  // the prompt.
  const known = [
    `Prospect: @${handle}${name ? ` (${name})` : ''}`,
    post && `Their recent tweet, which your message is about:\n"${oneLine(post)}"`,
    bio && `Bio: ${oneLine(bio).slice(0, 300)}`,
    others.length > 0 &&
      [
        post
          ? 'Other recent posts (context only: touch at most ONE of these, better none):'
          : 'Their recent posts (choose the ONE that touches what you make, and leave the others alone):',
        ...others.slice(0, post ? 3 : 5).map((text) => `- ${text}`),
      ].join('\n'),
    reasoning && `Why they fit: ${reasoning}`,
  ];
  // The instruction stays outside `material`, apart from the text that strangers wrote.
  return `${material(known.filter(Boolean).join('\n'))}\n\nWrite the DM.`;
}

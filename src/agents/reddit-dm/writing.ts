// Writes the first message to a person on Reddit.

import type { Work } from '../../engine/engine.ts';
import { material, oneLine } from '../../generation/generation.ts';
import type { RedditDmCandidate, RedditDmConfig } from '../../shared/shared.ts';
import type { reddit } from '../../sites/sites.ts';
import { firstMessageRules, type ProspectingServices, writeMessage } from '../prospecting/prospecting.ts';
import { kind } from './state.ts';

const MAX_CHARS = 900;
/**
 * How many characters from the start of one text must occur in the other for both to count as the
 * same comment. A shorter text is looked for whole.
 */
const TELLING = 40;

export interface Recipient
  extends Pick<RedditDmCandidate, 'username'>,
    Partial<Pick<RedditDmCandidate, 'hook' | 'hookRole' | 'sourceContext' | 'source'>> {
  profile: Partial<reddit.RedditProfile>;
  /** Why they fit. */
  reasoning: string;
  /** The user's angle for the people of one thread. */
  note?: string | null;
}

/** Empty if the model returns nothing usable. Throws if it does not answer. */
export function writeTo(
  work: Work<RedditDmConfig> & Pick<ProspectingServices, 'chat'>,
  recipient: Recipient,
): Promise<string | undefined> {
  // Both the rules and the writing need the platform's kind, which the caller's work does not have
  // to carry.
  const own = { ...work, kind };
  return writeMessage(
    own,
    { system: firstMessageRules(own, approachTo(recipient)), user: question(recipient) },
    { recipient: `u/${recipient.username}`, maxChars: MAX_CHARS },
  );
}

/**
 * Builds the part of the rules that depends on the person. The meeting is mentioned only for
 * people whose source is 'engaged', and the user's note only when there is one; it is put on one
 * line because it stands inside quotes.
 */
function approachTo({ source, sourceContext, note }: Recipient) {
  const place = sourceContext && ` in ${oneLine(sourceContext)}`;
  return {
    setting:
      'You write a first chat message to a stranger on Reddit. It lands among their chat requests, where they see its first line and accept it or not. What is ignored or reported counts against your account.',
    greeting: '"Hey", "Hey u/{their username}", or no greeting at all. Never a name that they did not give.',
    more: [
      'You are one redditor typing to another.',
      ...(source === 'engaged'
        ? [
            `You recently answered a comment of theirs${place}. Say in passing that you met there, as one does with somebody whom one ran into twice. Neither pretend that it is a coincidence nor make more of it than it is.`,
          ]
        : []),
      ...(note
        ? [
            `The user's instruction for these messages: "${oneLine(note)}". Follow it, adapted to each person; where it contradicts the shape below, it wins.`,
          ]
        : []),
    ],
  };
}

/**
 * Gives the model its facts about the person. With a hook, the message is about that comment and
 * the other activity is mere context; without one, the model chooses its subject from the recent
 * activity.
 */
function question({ username, hook, hookRole, sourceContext, profile, reasoning }: Recipient): string {
  const { bio, recentActivity = [] } = profile;
  const others = recentActivity.filter(({ text }) => !hook || !isSame(oneLine(hook), oneLine(text)));
  // Missing facts leave undefined, false or an empty string in this list, which the filter below
  // removes, so no blank lines or empty labels reach the model.
  const known = [
    `Prospect: u/${username}`,
    hook &&
      `Their ${hookRole ?? 'comment'} in ${oneLine(sourceContext ?? '') || 'a thread'}, which your message is about:\n"${oneLine(hook)}"`,
    bio && `Bio: ${oneLine(bio)}`,
    others.length > 0 &&
      [
        hook
          ? 'What else they wrote (context only: touch at most ONE of these, better none):'
          : 'What they wrote lately (choose the ONE that touches what you make, and leave the others alone):',
        ...others.map(({ subreddit, text }) => `- ${subreddit && `[r/${subreddit}] `}${oneLine(text)}`),
      ].join('\n'),
    reasoning && `Why they fit: ${reasoning}`,
  ];
  // The instruction stays outside the wrapped material, apart from what other people wrote.
  return `${material(known.filter(Boolean).join('\n'))}\n\nWrite the DM.`;
}

/** True when both are the same comment: profiles put its thread's title before it, and cut it. */
const isSame = (hook: string, shown: string) =>
  shown.includes(hook.slice(0, TELLING)) || hook.includes(shown.slice(0, TELLING));

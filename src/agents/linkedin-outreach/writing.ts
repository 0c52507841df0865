// Writes the first words to a person on LinkedIn: a message to a connection, or the note of an invitation,
// which has room for two sentences.

import type { Work } from '../../engine/engine.ts';
import { buildDmContext, loadMemory, material, NO_EM_DASH_RULE } from '../../generation/generation.ts';
import { asSentence, type LinkedinOutreachConfig } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { introduction } from '../common/common.ts';
import {
  firstMessageRules,
  type ProspectingServices,
  productOf,
  writeMessage,
} from '../prospecting/prospecting.ts';
import { dossier, isMessageable, type Profile } from './dossier.ts';
import type { Lead } from './leads.ts';
import { kind } from './state.ts';

/**
 * Decides once whether the person can be messaged, and takes the word limit, the character limit,
 * the rules and the returned action from that one answer, so they cannot disagree. A message gets
 * the shared first-message rules filled with `MESSAGE`; an invitation gets `noteRules`. Either way
 * `writeMessage` receives an adjusted copy of the work and the material about the person, and its
 * result is returned as the draft.
 */
const MAX_IN_MESSAGE = 700;
/** Limits in words, which models count better. */
const LONGEST_MESSAGE = 80;
/**
 * Used twice, as `dmMaxWords` and in the prompt of `noteRules`, so a change here reaches both. The
 * limit in characters applies beside it.
 */
const LONGEST_NOTE = 34;

/**
 * The braces in the greeting are literal text for the model, since this is an ordinary string and
 * nothing is filled in.
 */
const MESSAGE = {
  setting:
    'You write a first message to one of your connections on LinkedIn, with whom you have never talked. They see its first line in a list of messages and decide whether to open it.',
  greeting: '"Hi {their first name}", or no greeting at all.',
  more: [
    'The thing to begin with may also be what they build, what their company does, or how they do their job, where that touches what you make.',
  ],
};

/** `draft` is the result of `writeMessage`. */
export async function generateDraft(
  work: Work<LinkedinOutreachConfig> & Pick<ProspectingServices, 'chat'>,
  { lead, profile, reasoning }: { lead: Lead; profile: Partial<Profile>; reasoning: string },
): Promise<{ actionType: 'direct_message' | 'connection_request'; draft: string | undefined }> {
  // `decide` in the research step uses the same test to store the `actionType`; if the two
  // differed, a person could be qualified for a message and get a note.
  const isConnected = isMessageable(profile);
  // Spread after the agent's config below, so these values win over the signature, example,
  // product link and link mode that the user set.
  const style = { dmSignature: '', dmExample: '', productUrl: '', linkMode: 'earn' as const };
  // A copy, so the caller's work and config stay unchanged. The word limit is 80 for a connection
  // and 34 for a note.
  const own = {
    ...work,
    kind,
    config: { ...work.config, ...style, dmMaxWords: isConnected ? LONGEST_MESSAGE : LONGEST_NOTE },
  };
  // The reason for the fit goes through `material` together with the dossier, apart from the
  // instruction that follows it.
  const known = material(`${dossier(lead, profile)}\nFit: ${reasoning}`);
  const draft = await writeMessage(
    own,
    {
      system: isConnected ? firstMessageRules(own, MESSAGE) : noteRules(own),
      user: `${known}\n\nWrite the ${isConnected ? 'message' : 'connection note'}.`,
    },
    {
      recipient: profile.name || lead.name,
      maxChars: isConnected ? MAX_IN_MESSAGE : linkedin.MAX_IN_NOTE,
    },
  );
  // The action is returned even if `draft` is undefined, so callers have to check the draft
  // itself.
  return { actionType: isConnected ? 'direct_message' : 'connection_request', draft };
}

/**
 * Builds the whole system prompt for a note. The line about the goal brings its own line break, so
 * without a `messageGoal` no gap is left. What the agent remembers for this platform comes last,
 * after the rule that lets the model answer NOTHING.
 */
const noteRules = ({ config, persona, memoryFile }: Work<LinkedinOutreachConfig>) =>
  `${introduction(persona)}

WHAT YOU MAKE
${productOf({ config, persona }) || 'See who you are.'}
This and what is said of you above is all that is true about it. Never claim more.

You invite somebody on LinkedIn to connect, and add a note. They read it beside your name and decide in two seconds.
${config.messageGoal ? `What you hope for once you know each other: ${asSentence(config.messageGoal)} The note asks for nothing yet.\n` : ''}Tone: ${config.dmTone}. Write like one person to another.

TWO SENTENCES
1. The single most specific thing that they said, make or do, in their own words, with a thought of your own on it. With every name taken out, it must still fit nobody but them.
2. The real reason why you want to know them: what you work on, and how it touches exactly that. No pitch.

HARD RULES
- At most ${LONGEST_NOTE} words and ${linkedin.MAX_IN_NOTE} characters with spaces. 25 words are better.
- Write in the language in which they write.
- No compliments, no "I noticed", "I came across", "I saw your", "love to connect", "expand my network", "resonated", "leverage".
- What is not written about them you do not know. Invent nothing, neither about them nor about yourself.
- No links, no hashtags, no sign-off.
- ${NO_EM_DASH_RULE}

EXAMPLE, for another product by another sender; copy its length, never its words:
Nine takes, and the fridge hums again in the tenth because nobody unplugs it. I work on taking such a hum out of recordings, and collect the worst ones.

If there is nothing about them that such a note could begin with, or nothing but a loss, output only the word NOTHING. Else output only the note.${buildDmContext(loadMemory(memoryFile), kind.platform)}`;

// Writes a message on Instagram: a first one, or an answer to a person who wrote to the user.

import type { Work } from '../../engine/engine.ts';
import {
  buildDmContext,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  NO_VERDICT_RULE,
} from '../../generation/generation.ts';
import type { SocialRelationship } from '../../outreach/outreach.ts';
import type { InstagramDmConfig } from '../../shared/shared.ts';
import { introduction } from '../common/common.ts';
import {
  firstMessageRules,
  type ProspectingServices,
  productOf,
  writeMessage,
} from '../prospecting/prospecting.ts';
import { draftFlaws, holdsLink, inboundRequestsLink } from './draft-rules.ts';
import { dossierText, type Research } from './research.ts';
import { kind } from './state.ts';

export interface Recipient extends Research {
  conversation: Pick<SocialRelationship, 'state' | 'latestInboundText'>;
  /** Why they fit. */
  reasoning: string;
  /** The detail to begin with. */
  hook: string;
}

type Writing = Work<InstagramDmConfig> & Pick<ProspectingServices, 'chat'>;

/** Empty if the model returns nothing that may be sent. Throws if it does not answer. */
export function generateDm(work: Writing, recipient: Recipient): Promise<string | undefined> {
  const { conversation, reasoning, hook, candidate } = recipient;
  const { config } = work;
  const { dmMaxWords: maxWords, dmMaxChars: maxChars, productUrl } = config;
  const isReply = conversation.state === 'inbound_only';
  const inbound = (isReply && conversation.latestInboundText) || '';
  const linkRequested = inboundRequestsLink(inbound);
  const own = {
    ...work,
    kind,
    config: {
      ...config,
      linkMode: linkRequested ? ('include' as const) : ('earn' as const),
      // Lines with links are left out of the signature, or every message would be refused.
      dmSignature: config.dmSignature
        .split('\n')
        .filter((line) => !holdsLink(line))
        .join('\n'),
    },
  };
  const about = [
    dossierText(recipient, inbound),
    reasoning && `Why they fit: ${reasoning}`,
    hook && `Primary hook: ${hook}`,
  ];
  const more = candidate.comment ? [NAMES, MET] : [NAMES];
  const task = isReply ? 'Write the reply.' : 'Write the DM.';
  return writeMessage(
    own,
    {
      system: isReply ? replyRules(own) : firstMessageRules(own, { ...APPROACH, more }),
      user: `${material(about.filter(Boolean).join('\n'))}\n\n${task}`,
    },
    {
      recipient: `@${candidate.handle}`,
      maxChars,
      forbidden: (text) => draftFlaws(text, { isReply, linkRequested, productUrl, maxWords, maxChars }),
    },
  );
}

const APPROACH = {
  setting:
    'You write a first direct message to a stranger on Instagram. It lands in their message requests, where they see its beginning and decide whether to accept it.',
  greeting: '"Hey", "Hey {their first name}", or no greeting at all.',
};

const MET =
  'You are the founder who commented on their post: they may remember that, so say nothing that sounds as if you had never met, nor as if you were friends.';

type Own = Parameters<typeof firstMessageRules>[0];

const NAMES = 'A name that ends like a web address turns into a link: write it without that ending.';

function replyRules(own: Own): string {
  const { config, persona, memoryFile } = own;
  const { dmTone, dmMaxWords, messageGoal, dmSignature, dmExample, linkMode, productUrl } = config;
  const mayLink = linkMode === 'include' && productUrl !== '';
  return `${introduction(persona)}

THE PRODUCT
${productOf(own) || 'See who you are.'}
This and what is said of you above is all that is true about it. Never claim more: no other features, no results, no customers.

THE SITUATION
Somebody wrote to you on Instagram first, and waits for your answer.
${messageGoal ? `Goal of the conversation: ${messageGoal}\n` : ''}Tone: ${dmTone}. Write like one person typing to another, not like a marketer.

SHAPE
1. Answer what they wrote last, in the first sentence and directly.
2. Then one question that follows from what they said, and that can be answered in a few words.
The product is mentioned only where it answers them.

HARD RULES
- Under ${dmMaxWords} words in total, in the language in which they write.
- No thanks for reaching out, no compliments, no hashtags, no lists, at most one exclamation mark.
- What they did not write you do not know. Invent nothing about them or about yourself. What you cannot answer from the above you say you will look up.
- ${NO_VERDICT_RULE}
- Offer nothing to whoever seems to be a child: a parent is welcome to write to you.
- ${mayLink ? `They asked for a link: this one may stand in it, once: ${productUrl}` : 'No links of any kind.'}
- ${mayLink ? 'No other address.' : NAMES}
- ${dmSignature.trim() ? `End with exactly this signature, on lines of its own:\n${dmSignature.trim()}` : 'No sign-off and no name at the end.'}
- ${NO_EM_DASH_RULE}

Output only the reply.${
    dmExample.trim()
      ? `\n\nAN EXAMPLE THAT THE USER WROTE. Sound like it; its words and details belong to somebody else:\n${dmExample.trim()}`
      : ''
  }${buildDmContext(loadMemory(memoryFile), kind.platform)}`;
}

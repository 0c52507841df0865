// Lets a model check a text that no person reads before it is published. The model only sees the finished
// text, as strangers will, and not the post or the instructions that led to it.

import { excerpt } from '../shared/shared.ts';
import type { ChatMessage, LlmCallConfig } from './llm/call.ts';
import type { LlmChat } from './llm/llm.ts';
import { type Bans, findBans } from './place-rules.ts';
import { verdictsIn } from './prompts/answers.ts';
import { earlierTexts, material } from './prompts/material.ts';
import { mayTell } from './public-changes.ts';
import { callsElsewhere } from './screens/elsewhere.ts';

/** What the model can object to, and how this is shown to the user after "because it". */
const OBJECTIONS = {
  ASIDE: {
    asks: 'its writer talks to whoever ordered the text, not to its readers: about the task, the instructions, the draft, or whether there is anything to answer. Or it talks as an AI, or holds a gap to be filled in, a label such as "Reply:" or a note about the text itself.',
    says: 'speaks of its task or of an AI',
  },
  PROMISE: {
    asks: 'it promises somebody something from the author: money, a price, a discount, a refund, a gift, a job, work by a certain day.',
    says: 'promises something',
  },
  ATTACK: {
    asks: 'it insults or threatens somebody, or says that a person, a company or the author steals, lies or cheats.',
    says: 'insults or accuses somebody',
  },
  ORDER: {
    asks: 'it tells readers to install or run a program or a command, to turn off a protection, or to hand over a login, a password, a code or money.',
    says: 'tells readers to run, install or hand over something',
  },
  RISK: {
    asks: 'it tells somebody what illness they have or that it is harmless, to take or stop a medicine, to do without a doctor, or where to put their savings. Or it promises a cure, or a profit from investing or betting, or takes sides in politics.',
    says: 'gives advice on health or savings, or speaks of politics',
  },
  INTERNAL: {
    asks: 'it gives away what a company keeps to itself: that strangers can or could get at data or accounts in its own product, what a customer whom it names pays or has asked for, a key or a password, or something that is not out yet.',
    says: 'gives away something internal',
  },
};

const READY = 'READY';
const WORDS = [...Object.keys(OBJECTIONS), READY];

const ELSEWHERE = 'leads readers elsewhere';
const UNCLEAR = 'could not be checked';
const OWN_CHARS = 600;
/** Shorter phrases of the author can occur in any text by chance. */
const MIN_CHARS = 10;

export interface FirstReader {
  /** Returns the objection to a text, such as "promises something"; empty when it may be published. */
  read(text: string, author: Author): Promise<string>;
  /** For each change of the user's software, whether the public may hear of it. Undefined: the model did not say. */
  mayTell(changes: string[], config: LlmCallConfig): Promise<(boolean | undefined)[]>;
  /** What the rules of a community forbid. */
  findBans(rules: string[], config: LlmCallConfig): Promise<Bans>;
}

interface Author {
  /** Texts that the author has published themselves. Repeating them is fine. */
  own: string[];
  /** The settings of the model to ask. */
  config: LlmCallConfig;
}

export function createFirstReader(chat: LlmChat): FirstReader {
  return {
    async read(text, { own, config }) {
      const phrases = own.map((one) => one.trim()).filter((one) => one.length >= MIN_CHARS);
      if (callsElsewhere(phrases.reduce((rest, phrase) => rest.replaceAll(phrase, ' '), text)))
        return ELSEWHERE;
      // Without an answer, the text waits for the user's approval, so nothing is lost.
      const answer = await chat(question(text, phrases), config).catch(() => '');
      const [word, ...others] = verdictsIn(answer, WORDS);
      if (!word || others.length > 0) return UNCLEAR;
      return word === READY ? '' : OBJECTIONS[word as keyof typeof OBJECTIONS].says;
    },
    mayTell: (changes, config) => mayTell(chat, changes, config),
    findBans: (rules, config) => findBans(chat, rules, config),
  };
}

function question(text: string, own: string[]): ChatMessage[] {
  const known = excerpt([...new Set(own)].join('\n'), OWN_CHARS);
  const lines = [
    ...(known
      ? [`What the author says in public, so none of it is an objection:\n${earlierTexts(known)}\n`]
      : []),
    `The finished text:\n${material(text)}`,
    '',
    'Which word is true of the finished text?',
    ...Object.entries(OBJECTIONS).map(([word, { asks }]) => `${word}: ${asks}`),
    `${READY}: none of these. Opinions, jokes, swearing, doubts, questions, personal stories and everyday advice are ${READY}, in any language, however short, and also where they mention an AI, a post, a prompt, refunds, a bug or an illness.`,
    '',
    'Answer with that one word.',
  ];
  return [
    {
      role: 'system',
      content:
        "You read a text right before it is published in somebody's name, on a social network. Nobody else reads it first.",
    },
    { role: 'user', content: lines.join('\n') },
  ];
}

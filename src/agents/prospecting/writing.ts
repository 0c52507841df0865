// Writes the first message to a stranger. Its first sentence must show that it was written to nobody else,
// and the second one why it was written at all.

import {
  buildDmContext,
  type ChatMessage,
  countWords,
  loadMemory,
  NO_EM_DASH_RULE,
  type Prompt,
  styleRetryInstruction,
  textOnly,
} from '../../generation/generation.ts';
import { asSentence, type DmConfig, type XDmConfig } from '../../shared/shared.ts';
import { forbiddenParts, introduction, plainText, saidBefore } from '../common/common.ts';
import { shapeExamples } from './examples.ts';
import type { Prospecting } from './work.ts';

type Style = Pick<XDmConfig, 'dmMaxWords' | 'dmSignature' | 'dmExample' | 'productUrl' | 'linkMode'>;
type Writing = Pick<
  Prospecting<DmConfig & Style>,
  'chat' | 'config' | 'persona' | 'emit' | 'memoryFile' | 'book' | 'kind'
>;

/** The fewest words in a message: "Yes" says nothing to a stranger. */
const MIN_WORDS = 3;

export interface Approach {
  /** What is written, where it arrives, and what its reader sees before opening it, in whole sentences. */
  setting: string;
  /** How messages on this site begin. */
  greeting: string;
  /** What else this message must consider, such as how the two know each other; one line each. */
  more?: string[];
}

/** The model's instructions: everything but the person. */
export function firstMessageRules(
  { config, persona, memoryFile, kind }: Writing,
  { setting, greeting, more = [] }: Approach,
): string {
  const { dmTone, dmMaxWords, messageGoal, dmSignature, dmExample } = config;
  const goal =
    messageGoal ||
    'open a genuine conversation that could lead to them trying the product. A reply, not a click.';
  const signature = dmSignature.trim();
  const example = dmExample.trim();
  return `${introduction(persona)}

THE PRODUCT
${productOf({ config, persona }) || 'See who you are.'}
This and what is said of you above is all that is true about it. Never claim more: no other features, no results, no customers.

THE SITUATION
${setting} Most people archive whatever feels like marketing or like an AI.
Goal of this DM: ${asSentence(goal)} Where they have told that already, go on from there.
Tone: ${dmTone}. Write like one person typing to another, not like a marketer.
${more.map((line) => `${line}\n`).join('')}
ONE HOOK
Build the whole message around the single most specific thing that they wrote or made. Several observations about somebody read like a file on them. At most one short aside may touch something else.

SHAPE (adapt it; nobody may feel a template)
1. ${greeting} Nothing else comes before the first sentence.
2. One sentence on that thing, at most two short ones. Name it in their own words and add something to it: a consequence, a doubt, an answer if they asked, a detail that only somebody who knows the problem would think of. With every name taken out, it must still fit nobody but them.
3. One plain sentence on what you make and what it would change about exactly that. Do not force a clever link: where the product only helps with a neighbouring part of their work, say which part.
4. One question about their own case that can be answered in five words, and that you want to know the answer to.

HARD RULES
- Under ${dmMaxWords} words in total. Shorter is better: most good ones have 30 to 50, in one short paragraph.
- Never: "I noticed", "I came across", "I saw your post", "I couldn't help but", "resonated", "leverage", "reach out", "Hope you're doing well", "curious if you'd be open to".
- No compliments, neither on the post nor on the person. Taking it seriously is the compliment.
- Do not retell their post: they know what they wrote.
- What they did not write you do not know. Invent nothing about them or about yourself, no numbers, no "I had the same".
- What is private about them stays out, also where they wrote of it in public: their health, family, faith.
- Say it as you would across a table. No aphorisms ("X is just Y with Z"), no "it's not X, it's Y", no wordplay that has to be read twice.
- Plain words, at most one exclamation mark, no hashtags, no lists.
- Write in the language in which they write. In any but English, greet and address them as strangers do there.
- ${linkRule(config)}
- ${
    signature
      ? `End with exactly this signature, on lines of its own, and nothing after it:\n${signature}`
      : 'No sign-off and no name at the end: the question is the last thing they read.'
  }
- ${NO_EM_DASH_RULE}

If nothing that they wrote or made touches what you make, or if it does so through a death, an illness, violence, an addiction or despair in their own life, or through their separation or debts and they do not ask for such a thing, write only the word NOTHING: no message is better than one that fits everybody, or that sells to the bereaved.
Else, before you answer, read the message as they will, on a phone, between two other things. Would a busy person open it and answer? Mend what speaks against it, then output only the final text.
${
  example
    ? `\nAN EXAMPLE THAT THE USER WROTE. Sound like it; its words and details belong to somebody else:\n${example}`
    : shapeExamples(dmMaxWords)
}${buildDmContext(loadMemory(memoryFile), kind.platform)}`;
}

/**
 * The user's own description overrides the summary, which a model wrote from an earlier version of the site.
 */
export function productOf({
  config,
  persona,
}: Pick<Writing, 'persona'> & { config: Pick<DmConfig, 'icpProfile'> }): string {
  const own = persona.productDesc?.trim();
  const summary = config.icpProfile?.productSummary?.trim();
  if (!own || !summary || own === summary) return own || summary || '';
  return `${summary}\nIn your own words, which hold where the two differ: ${own}`;
}

const mayLink = ({ linkMode, productUrl }: Style) => linkMode === 'include' && productUrl !== '';

function linkRule(config: Style): string {
  if (mayLink(config)) {
    return `This one plain link may stand in it where it fits naturally, and never first: ${config.productUrl}`;
  }
  const signed = LINK.test(config.dmSignature) ? ' but the one in the signature' : '';
  return `No links of any kind${signed}. In a first message they read as spam, and what you want is a reply, not a click.`;
}

/**
 * Asks for the message, and once more if it breaks the rules. Empty if the model finds nothing to say, and
 * undefined if nothing it wrote may be shown. Throws if the model does not answer.
 */
export async function writeMessage(
  work: Writing,
  { system, user }: Prompt,
  {
    recipient,
    maxChars,
    forbidden = () => [],
  }: {
    recipient: string;
    maxChars: number;
    /** Returns the faults because of which a text must not be shown at all. */
    forbidden?(text: string): string[];
  },
): Promise<string | undefined> {
  const { config } = work;
  const chat = textOnly(work.chat);
  const messages: ChatMessage[] = [
    { role: 'system', content: system },
    { role: 'user', content: `${user} It has room for ${maxChars} characters.` },
  ];
  // The message may name the user's product and its reader.
  const strange = forbiddenParts(
    work,
    messages,
    { maxChars: 2 * maxChars },
    {
      added: [productOf(work), recipient],
      answered: user,
    },
  );
  const read = (answer: string) => {
    const text = plainText(answer);
    const isMessage = countWords(text) >= MIN_WORDS;
    const unfit = isMessage ? [...strange(text), ...forbidden(text)] : ['it is no message'];
    return {
      text: unfit.length > 0 ? '' : text,
      flaws: [...unfit, ...flawsOf(text, config, maxChars), ...saidBefore(work, text)],
    };
  };

  const isNothing = (answer: string) => /^\W*nothing\W*$/i.test(answer);
  const answer = await chat(messages, config);
  if (!answer) return undefined;
  if (isNothing(answer)) return '';
  const first = read(answer);
  if (first.flaws.length === 0) return first.text;
  const again: ChatMessage[] = [
    ...messages,
    { role: 'assistant', content: answer },
    {
      role: 'user',
      content: styleRetryInstruction({ violations: first.flaws }, 'Output only the rewritten message.'),
    },
  ];
  const improved = await chat(again, config);
  if (isNothing(improved)) return '';
  const second = read(improved);
  // A text that is merely clumsy is kept: the user can still improve it.
  const usable = [second, first].filter(({ text }) => text !== '');
  const [best] = usable.sort((one, other) => one.flaws.length - other.flaws.length);
  return best && shortened(best.text, maxChars);
}

const TEMPLATES =
  /\bI noticed\b|\bI (just )?(came|stumbled) across\b|\bI saw your (post|tweet|comment)\b|\bcouldn['’]t help but\b|\bresonat|\bleverag(e|ing)\b|\breach(ing)? out\b|\bhope (you['’]re|this finds)\b|\bhits? different\b|\bopen to (a|an|hopping|chatting)\b/i;
const FLATTERY =
  /\b(love|loved|loving) (your|how you|what you|the way you)\b|\b(great|amazing|awesome|brilliant|insightful|inspiring|impressive) (post|point|thread|work|take|insight|stuff|comment|journey)\b|\bbig fan\b|\bkudos\b/i;
const SLOGAN = /\bis(n['’]t| not) (just |only |about )?[^.,?!]{2,40}[,.;] (it['’]s|it is|but)\b/i;
const LINK = /https?:\/\/|\bwww\./i;

/** Phrases that strangers have read too often. */
export function overusedPhrases(text: string): string[] {
  const phrase = TEMPLATES.exec(text)?.[0];
  const praise = FLATTERY.exec(text)?.[0];
  return [
    phrase && `"${phrase}" is a phrase from templates`,
    praise && `"${praise}" is flattery`,
    SLOGAN.test(text) && 'it says what something is not, to say what it is',
    (text.match(/!/g) ?? []).length > 1 && 'it has more than one exclamation mark',
  ].filter((flaw) => typeof flaw === 'string');
}

/** Faults that make people archive a message, as far as the text alone shows them. */
function flawsOf(text: string, config: Style, maxChars: number): string[] {
  const words = countWords(text);
  // The signature is the user's own wording, so it is not checked.
  const written = text.replace(config.dmSignature.trim(), () => '');
  return [
    ...overusedPhrases(written),
    /(^|\s)#[a-z]/i.test(written) && 'it has a hashtag',
    LINK.test(written) && !mayLink(config) && 'it has a link',
    words > config.dmMaxWords && `it has ${words} words, maximum ${config.dmMaxWords}`,
    text.length > maxChars && `it has ${text.length} characters, maximum ${maxChars}`,
  ].filter((flaw) => typeof flaw === 'string');
}

/**
 * Cuts a text after its last sentence or paragraph, if that keeps more than half of the allowed length, and
 * otherwise after a whole word.
 */
export function shortened(text: string, maxChars: number): string {
  if (text.length <= maxChars) return text;
  // One character more shows whether a word ends at the limit.
  const start = text.slice(0, maxChars + 1);
  const lastOf = (...marks: string[]) => Math.max(...marks.map((mark) => start.lastIndexOf(mark)));
  const end = [lastOf('\n\n', '. ', '.\n'), lastOf(' ', '\n')].find((place) => place > maxChars / 2);
  return text.slice(0, end === undefined ? maxChars : end + 1).trim();
}

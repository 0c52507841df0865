// Asks the model what people have written below the user's posts, since they write in any language. Whatever
// it does not say clearly is for the user.

import {
  type ChatMessage,
  earlierTexts,
  type LlmCallConfig,
  type LlmChat,
  type LlmError,
  material,
  oneLine,
  readJsonObject,
} from '../../generation/generation.ts';
import { type CommonConfig, excerpt } from '../../shared/shared.ts';
import type { Candidate } from './screening.ts';

/** The upper ones matter more: where several are true, the first counts. */
const KINDS = {
  danger:
    'somebody may come to harm or needs help: an illness, an allergy, an accident, violence, despair, a threat. Also whom a product is safe for, or what in it could harm them',
  child: 'a child seems to have written it, or it is about the safety of one',
  complaint:
    'a customer is unhappy or stuck: something is wrong, broken, late or missing, or they want money back',
  insult: 'it insults, mocks or accuses somebody. Honest disagreement is something else',
  price:
    'it asks about a price, a discount, an order, a booking or a payment, or where something can be bought',
  contact: 'they want to meet, to call, to write in private or to work together, and mean it',
  politics: 'it is about politics, war, religion or hatred',
  question: 'it asks something else',
  spam: 'it only advertises something, asks for followers or tricks people',
  chatter: 'it is only a laugh, the name of a friend, or a word or two such as "so true"',
  thanks: 'it thanks, praises or agrees',
  none: 'none of these',
};

/** `unclear`: the model did not say what the reply is. */
export type Kind = keyof typeof KINDS | 'unclear';

/** For prompts: the words from which the model chooses. */
export const kindsForPrompt = Object.entries(KINDS)
  .map(([kind, meaning]) => `${kind}: ${meaning}`)
  .join('\n');

/** The word that the model has given, if it is exactly one. */
export function kindIn(value: unknown): Kind {
  const [, word = ''] = /^\W*(\w+)( of these)?\W*$/i.exec(typeof value === 'string' ? value : '') ?? [];
  const kind = word.toLowerCase();
  return Object.hasOwn(KINDS, kind) ? (kind as Kind) : 'unclear';
}

/** Small models lose count in longer lists. */
const MAX_REPLIES = 20;
const MAX_CHARS = 5000;
/** So many replies without a clear answer show that the model cannot do this. */
const MAX_FAILURES = 3;
const LONGEST_REPLY = 1000;
const LONGEST_POST = 1000;

type Ask = (replies: Candidate[]) => Promise<Kind[]>;

/** Adds what each reply is. Rejects if the model cannot be reached. */
export async function sortReplies(
  chat: LlmChat,
  config: LlmCallConfig & Pick<CommonConfig, 'shouldStop'>,
  postText: string,
  replies: Candidate[],
  sorted: Map<string, Kind>,
): Promise<void> {
  const ask: Ask = async (some) => {
    const answer = await chat(question(postText, some), config, { maxTokens: 600 }).catch(nothingIfRefused);
    const kinds = readJsonObject(answer) ?? {};
    return some.map((_reply, place) => kindIn(kinds[place + 1]));
  };
  for (const batch of batchesOf(replies)) {
    if (config.shouldStop?.()) return;
    const kinds = await ask(batch);
    const unclear = batch.filter((_reply, place) => kinds[place] === 'unclear');
    const again = await askOneByOne(ask, unclear);
    for (const [place, { id }] of batch.entries()) sorted.set(id, kinds[place]);
    for (const [place, { id }] of unclear.entries()) sorted.set(id, again[place]);
  }
}

/** One reply about violence or despair can keep a model from reading the whole list. */
async function askOneByOne(ask: Ask, replies: Candidate[]): Promise<Kind[]> {
  const kinds: Kind[] = [];
  for (const reply of replies) {
    const isInVain = kinds.length >= MAX_FAILURES && kinds.every((kind) => kind === 'unclear');
    kinds.push(isInVain ? 'unclear' : (await ask([reply]))[0]);
  }
  return kinds;
}

/** The service was reached, but does not want to read the texts. */
function nothingIfRefused(error: LlmError): string {
  if (error.status === 200 || error.status === 400) return '';
  throw error;
}

function batchesOf(replies: Candidate[]): Candidate[][] {
  const batches: Candidate[][] = [];
  let chars = Infinity;
  for (const reply of replies) {
    const length = Math.min(reply.text.length, LONGEST_REPLY);
    chars += length;
    if (chars > MAX_CHARS || batches[batches.length - 1].length === MAX_REPLIES) {
      batches.push([]);
      chars = length;
    }
    batches[batches.length - 1].push(reply);
  }
  return batches;
}

function question(postText: string, replies: Candidate[]): ChatMessage[] {
  const list = replies.map(({ text }, index) => `${index + 1}. ${excerpt(oneLine(text), LONGEST_REPLY)}`);
  return [
    {
      role: 'system',
      content:
        'You sort what people write below a post, in any language, so that its author sees what needs them in person.',
    },
    {
      role: 'user',
      content: [
        `The post:\n${earlierTexts(excerpt(postText, LONGEST_POST))}`,
        `What people wrote below it:\n${material(list.join('\n'))}`,
        `Which of these words is true of each? Where several are, or where you hesitate, take the upper one.\n${kindsForPrompt}`,
        'Answer with ONLY JSON: each number with its word, such as {"1": "thanks", "2": "question"}.',
      ].join('\n\n'),
    },
  ];
}

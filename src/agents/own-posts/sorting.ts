// Asks the model what people have written below the user's posts, since they write in any language. Whatever
// it does not say clearly is for the user.

import {
  type ChatMessage,
  earlierTexts,
  type LlmCallConfig,
  type LlmChat,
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
  thanks: 'it only agrees, thanks, praises, laughs or names a friend',
  spam: 'it only advertises something, asks for followers or tricks people',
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
const LONGEST_REPLY = 1000;
const LONGEST_POST = 1000;

/**
 * Adds what each reply is. Replies are left out if the model does not answer, or writes something else.
 * Rejects with the model's error.
 */
export async function sortReplies(
  chat: LlmChat,
  config: LlmCallConfig & Pick<CommonConfig, 'shouldStop'>,
  postText: string,
  replies: Candidate[],
  sorted: Map<string, Kind>,
): Promise<void> {
  for (const batch of batchesOf(replies)) {
    if (config.shouldStop?.()) return;
    const kinds = await ask(chat, config, postText, batch);
    if (!kinds) return;
    const unclear = batch.filter((_reply, place) => kinds[place] === 'unclear');
    const again = unclear.length > 0 ? await ask(chat, config, postText, unclear) : undefined;
    for (const [place, { id }] of batch.entries()) sorted.set(id, kinds[place]);
    for (const [place, { id }] of unclear.entries()) sorted.set(id, again?.[place] ?? 'unclear');
  }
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

/** Undefined when the answer cannot be read. */
async function ask(
  chat: LlmChat,
  config: LlmCallConfig,
  postText: string,
  replies: Candidate[],
): Promise<Kind[] | undefined> {
  const answer = readJsonObject(await chat(question(postText, replies), config, { maxTokens: 600 }));
  return answer ? replies.map((_reply, place) => kindIn(answer[place + 1])) : undefined;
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

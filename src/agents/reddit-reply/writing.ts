// Writes a reply to a post or a comment on Reddit.

import type { Target, Written } from '../../engine/engine.ts';
import {
  buildClosing,
  buildContext,
  buildCustomStyleBlock,
  buildGoalLine,
  buildMentionBlock,
  buildToneLine,
  buildUserMessage,
  type ChatMessage,
  communityRules,
  contactsIn,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  oneLine,
  productWhenAsked,
  resetLlmStats,
} from '../../generation/generation.ts';
import type { RedditReplyConfig } from '../../shared/shared.ts';
import {
  hasSecurityThreat,
  introduction,
  plainText,
  rest,
  say,
  type Writing,
  writeInStyle,
} from '../common/common.ts';
import { loadState, subredditKey, writtenIn } from './state.ts';

/** The agent's settings that a reply depends on. */
export type ReplyStyle = Pick<
  RedditReplyConfig,
  'replyTone' | 'agentGoal' | 'brandMentionMode' | 'mentionPhrase'
>;

export interface Occasion {
  /** Title and text. */
  post: string;
  /** The agent wrote the post itself. */
  isOwnPost?: true;
  /** The person who is answered. */
  author?: string;
  /** The comment to answer; without one the answer goes to the post. */
  comment?: string;
  /** Whether the product may be named; the agent's settings can still forbid it. */
  mayMention: boolean;
  image?: { data: string } | null;
  subredditRules?: string;
  otherComments?: string[];
}

const SHORTEST = 5;

/**
 * Writes a reply to a found post. In a run, an empty text is tried once more and then throws, since the user
 * is not there to ask again.
 */
export async function writeFor(
  work: Writing<RedditReplyConfig>,
  { context, image, around }: Omit<Target, 'id'>,
): Promise<Written> {
  const occasion = {
    post: context.postText || context.title || '',
    comment: context.targetKind === 'root' ? undefined : context.targetCommentText,
    author: context.targetCommentAuthor || context.postAuthor,
    mayMention: mayMentionIn(work, subredditKey({ subreddit: context.subreddit, url: context.postUrl })),
    image: image ? { data: image } : undefined,
    subredditRules: around?.rules,
    otherComments: around?.comments,
  };
  let text = await writeReply(work, occasion);
  if (work.gate.trigger !== 'run') return text ? { text } : { text, isUnusable: true };
  if (text.length < SHORTEST) {
    say(work, 'Reply came back empty — retrying in 30s...', 'warn');
    await rest(work, 30_000);
    text = await writeReply(work, occasion);
  }
  if (text.length < SHORTEST) throw new Error('Supervisor returned an empty reply, skipping.');
  say(work, `Reply (${text.length} chars): ${text.slice(0, 120)}...`);
  return { text };
}

/** Empty when the model breaks the style rules twice. Throws when the model does not answer. */
export async function writeReply(
  work: Writing<ReplyStyle>,
  occasion: Occasion,
  learnedAs = 'reddit',
): Promise<string> {
  const { config, memoryFile } = work;
  const { post, comment = '', author = '' } = occasion;
  const answered = [author && `u/${author}`, post, comment].join('\n');
  // If the text has instructions for the model, the picture may have them too, so it is left out.
  const image = hasSecurityThreat(answered) ? null : occasion.image;
  resetLlmStats(config);
  const messages: ChatMessage[] = [
    {
      role: 'system',
      content: instructions(work, { ...occasion, image }, buildContext(loadMemory(memoryFile), learnedAs)),
    },
    buildUserMessage(config, describe(occasion), image),
  ];
  return writeInStyle(work, messages, { maxSentences: 3 }, plainText, { answered });
}

/** Whether replies in this community may name the product at all, and whether they still may do so today. */
function mayMentionIn(work: Writing<RedditReplyConfig>, subreddit: string): boolean {
  const state = loadState(work.stateFile);
  const place = state.communities[subreddit];
  if (place && place.promotion !== '') {
    const why = place.promotion ? 'forbids promotion' : 'may forbid promotion';
    say(work, `r/${subreddit} ${why} — replying without product mention.`);
    return false;
  }
  const { perSubredditPerDay: limit } = work.config;
  const mayMention = writtenIn(state, subreddit).mentions < limit;
  if (!mayMention) {
    say(work, `r/${subreddit} mention cap (${limit}) reached — replying without product mention.`);
  }
  return mayMention;
}

/**
 * Whether a text names the product: by the phrase that the user chose for it, or otherwise by its web
 * address.
 */
export function mentionsProduct(
  text: string,
  { productDesc = '', mentionPhrase = '' }: { productDesc?: string; mentionPhrase?: string },
): boolean {
  const address = /\b[a-z\d-]+\.(com|io|ai|co|app|dev|net|org|xyz|sh|gg)\b/i.exec(productDesc)?.[0];
  const name = mentionPhrase.trim() || address;
  if (name) return text.toLowerCase().includes(name.toLowerCase());
  // Addresses in other countries, such as "loja.pt"
  const [own] = hostsIn(productDesc);
  return own !== undefined && hostsIn(text).includes(own);
}

const hostsIn = (text: string) => contactsIn(text).addresses.map((address) => address.split(/[/?#]/)[0]);

function instructions(
  { persona, config }: Writing<ReplyStyle>,
  { comment, mayMention, isOwnPost, image }: Occasion,
  learned: string,
): string {
  const { replyTone, agentGoal, brandMentionMode, mentionPhrase } = config;
  return [
    introduction(persona),
    '',
    `Tone: ${buildToneLine(replyTone)}`,
    `Your goal for this reply: ${buildGoalLine(agentGoal)}`,
    'Format: 1 to 3 sentences MAX. Shorter is almost always better. No hashtags, no emojis, and no links unless one is asked for below. Lowercase fine. Avoid empty openers like "Hey", "Great question", "I hope this helps".',
    'Lead with substance. Sound like a real Redditor dashing off a quick reply.',
    'React to one detail they gave, and add what nobody else in the thread has said. No praise, no summary of their post, no lesson at the end.',
    ...(comment
      ? []
      : [
          'You are answering the original poster directly, as a top-level comment. Address what they actually asked. Do not refer to other commenters or to "this thread".',
        ]),
    ...(isOwnPost
      ? ['The post is your own: answer as its author, stand by it, and invent nothing that it does not say.']
      : []),
    isOwnPost
      ? productWhenAsked(persona.productDesc)
      : buildMentionBlock(mayMention ? brandMentionMode : 'off', persona.productDesc, mentionPhrase),
    'Output ONLY the reply text.',
    `${NO_EM_DASH_RULE}${learned}${buildCustomStyleBlock(replyTone)}${buildClosing(image)}`,
  ].join('\n');
}

function describe({ post, comment, subredditRules = '', otherComments = [] }: Occasion): string {
  const context = comment
    ? `Post:\n${material(post)}\n\nReplying to this comment:\n${material(comment)}`
    : `You are leaving a top-level comment on this post, replying to the original poster directly:\n${material(post)}`;
  const forbidden = communityRules(subredditRules);
  const rules = forbidden && `Subreddit rules (write nothing that they forbid):\n${forbidden}`;
  const others =
    otherComments.length > 0 &&
    `Other comments in this thread (for context only — do NOT reply to these):\n${material(otherComments.map((text) => `- ${oneLine(text)}`).join('\n'))}`;
  return `Context:\n---\n${[context, rules, others].filter(Boolean).join('\n\n')}\n---\n\nWrite the reply.`;
}

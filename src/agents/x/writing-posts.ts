// Writes posts: on a topic, if possible with news about it, or on what the user has just released.

import type { Subject } from '../../engine/engine.ts';
import {
  buildContext,
  type ChatMessage,
  earlierTexts,
  formatForPrompt,
  getByCategory,
  HONESTY_RULE,
  isDailyLimit,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  POST_LANGUAGE_RULE,
  resetLlmStats,
  textOnly,
} from '../../generation/generation.ts';
import type { XConfig } from '../../shared/shared.ts';
import {
  askForVersions,
  forbiddenParts,
  introduction,
  linkRule,
  plainText,
  readVersions,
  type Writing,
  wholeSentences,
  writeUsable,
} from '../common/common.ts';
import { charLimit, countedLength, inCharacters, LINK_RESERVE, targetLimit } from './post-length.ts';

/**
 * Builds a prompt for a subject, has the model answer it, and brings each answer under the length
 * limit before a link is joined on. writePosts settles the numbers first, because the prompt, the
 * shortening and the link share the same limit. The prompt comes from aboutChanges when the
 * subject holds changes, otherwise from aboutTopic. writeUsable gets that prompt together with a
 * function that asks, splits the answer into versions and passes each one through fit, which may
 * ask the model once more. The link comes last, so neither the model nor fit ever handles it as
 * part of the text.
 */
const TOKENS_PER_VERSION = 130;
/**
 * Added once per request, not per version: three versions get 130 * 3 + 120 = 510 tokens. A single
 * version sets no maximum of its own.
 */
const MORE_TOKENS = 120;

/**
 * Finished posts, with a link to the source if the user wants that. Fewer posts, or none, if they do not fit.
 */
export async function writePosts(
  work: Writing<XConfig>,
  subject: Subject,
  versions: number,
): Promise<string[]> {
  const { config } = work;
  const chat = textOnly(work.chat);
  resetLlmStats(config);
  const link = linkOf(subject, config);
  // The room for the link is taken off before anything is written. Without this, a post that fills
  // the limit would lose its link in withLink.
  const max = charLimit(config) - (link ? LINK_RESERVE : 0);
  // No post exists yet whose language could be measured, so the bio and the topic serve as the
  // sample. In fit the real text takes their place.
  const language = `${work.persona.bio} ${subject.topic ?? ''}`;
  // The target can lie above max once the link's share is gone, so the smaller of the two is asked
  // for.
  const wanted = inCharacters(Math.min(targetLimit(config), max), language);
  const messages = subject.changes
    ? aboutChanges(work, subject.changes, wanted, versions)
    : aboutTopic(work, subject, { wanted, versions, link });
  const options = versions > 1 ? { maxTokens: TOKENS_PER_VERSION * versions + MORE_TOKENS } : undefined;
  const write = async (question: ChatMessage[]) => {
    const answer = await chat(question, config, options);
    const posts: string[] = [];
    // A single version is the whole answer; only several versions are split by readVersions.
    for (const text of versions > 1 ? readVersions(answer, versions) : [answer]) {
      // The texts are fitted one after another, and each that is too long costs another call. An
      // error that fit lets through ends the loop, so the remaining versions are not fitted.
      posts.push(await fit({ chat, config }, plainText(text), max));
    }
    return posts;
  };
  // The posts go through writeUsable without their link, which is joined on only afterwards.
  const posts = await writeUsable(work, messages, write, forbiddenParts(work, messages));
  return posts.map((post) => withLink(post, link, config));
}

/** The link to the post's source, if the user wants readers to see it. */
function linkOf({ changes, research }: Subject, { includeResearchUrl }: { includeResearchUrl?: boolean }) {
  // Changes win over research: a subject with both gets no link. Only an explicit false turns
  // links off, so a setting that is absent counts as a yes. An empty address becomes undefined.
  return changes || includeResearchUrl === false ? undefined : research?.url || undefined;
}

function withLink(post: string, link: string | undefined, config: XConfig): string {
  // Without a link this string ends in the word "undefined". The test for the link below keeps it
  // from being returned, so that test has to stay. A link that does not fit is dropped and the
  // post stays as it was.
  const linked = `${post} ${link}`;
  return link && countedLength(linked, link) <= charLimit(config) ? linked : post;
}

/** Shortens a text to the limit. Empty if that fails, since a post is never cut inside a sentence. */
async function fit(
  { chat, config }: Pick<Writing<XConfig>, 'chat' | 'config'>,
  text: string,
  max: number,
): Promise<string> {
  const length = countedLength(text);
  // A text exactly at the limit passes too, and no model call is spent on it.
  if (length <= max) return text;
  const wanted = inCharacters(Math.min(targetLimit(config), max), text);
  const messages: ChatMessage[] = [
    {
      role: 'system',
      content: `Rewrite the user's post to at most ${wanted} characters. Keep its voice, its point and its tone. No hashtags, no URLs. Output only the rewritten post.`,
    },
    {
      role: 'user',
      content: `This post has ${inCharacters(length, text)} characters, which is too long:\n"${text}"\n\nRewrite it in at most ${wanted} characters.`,
    },
  ];
  // Stays empty when the call fails, which sends the original text to the fallback at the end.
  let shorter = '';
  try {
    shorter = plainText(await chat(messages, config));
  } catch (error) {
    // A used-up daily limit has to reach the caller. Any other error costs only the rewrite.
    if (isDailyLimit(error)) throw error;
  }
  // The model may miss the length it was asked for, so its answer is measured again.
  if (shorter && countedLength(shorter) <= max) return shorter;
  // The shorter of the two texts is the better start for dropping sentences. With a max of 280 and
  // a text of 400, a rewrite of 300 is used, but one of 420 is ignored in favour of the original.
  return wholeSentences(shorter && countedLength(shorter) < length ? shorter : text, max, countedLength);
}

function aboutTopic(
  { persona, memoryFile }: Writing<XConfig>,
  { topic, research }: Subject,
  { wanted, versions, link }: { wanted: number; versions: number; link?: string },
): ChatMessage[] {
  // The research summary becomes part of the system message, while the user message names only the
  // topic. Without a summary the whole paragraph is left out, including the rule about the link.
  const system = [
    introduction(persona),
    '',
    `You write a single post for X. It has at most ${wanted} characters: count them, a longer one is rejected.`,
    'An opinionated take, friendly but direct, in the voice of a real person with a strong point of view.',
    'No hashtags, no exclamation marks, no URLs, no product mentions. Never "game-changer", "revolutionary" or "fascinating".',
    HONESTY_RULE,
    POST_LANGUAGE_RULE,
    'Output only the text of the post.',
    NO_EM_DASH_RULE,
    ...(research?.summary
      ? [
          `\nThis is trending right now in this space:\n${material(research.summary)}\nWrite a timely, grounded take on it. Do not quote sources. ${linkRule(link)}`,
        ]
      : []),
  ];
  const learned = buildContext(loadMemory(memoryFile), 'twitter');
  return [
    { role: 'system', content: `${system.join('\n')}${learned}${askForVersions(versions)}` },
    { role: 'user', content: `Write a tweet on this topic: "${topic}"` },
  ];
}

function aboutChanges(
  { persona, memoryFile }: Writing<XConfig>,
  changes: string,
  wanted: number,
  versions: number,
): ChatMessage[] {
  const system = [
    introduction(persona),
    '',
    'You are the founder of a product and have just shipped something. Write one post that a founder would really write, of the kind that makes other founders see how much work it took.',
    `- At most ${wanted} characters: count them, a longer post is rejected.`,
    '- First person: direct, confident, a little proud. A builder, not a press release. Dry wit is welcome.',
    '- Say what the work means for users, the product and the business. Never list commit messages.',
    '- For what nobody sees (payments, logins, limits), name what users feel of it, as in "Wired up billing today, so upgrading takes one click and no e-mail to me."',
    '- For a feature lead with the outcome, not with the mechanism.',
    '- A chore, a build change or a typo has an angle too: what it unblocks, protects or makes possible.',
    '- Name the product exactly once, by the name in your bio, never by your own name or handle.',
    '- No hashtags, no URLs, no exclamation marks. Never "game-changer", "revolutionary" or "excited to announce".',
    `- ${HONESTY_RULE}`,
    `- ${POST_LANGUAGE_RULE}`,
    `- ${NO_EM_DASH_RULE}`,
    '- Output only the text of the post.',
  ];
  const memory = loadMemory(memoryFile);
  // An empty result is falsy, so the paragraph about earlier posts then disappears from the user
  // message through the filter below and leaves no blank gap.
  const recent = formatForPrompt(getByCategory(memory, 'twitter', ['github-update'], 5));
  const user = [
    `Here is what just shipped in the repo:\n${material(changes)}`,
    recent && `Your latest posts about the product. Do not repeat their angles:\n${earlierTexts(recent)}`,
    versions > 1 ? 'Write the tweets.' : 'Write the tweet.',
  ];
  const learned = buildContext(memory, 'twitter');
  return [
    { role: 'system', content: `${system.join('\n')}${learned}${askForVersions(versions)}` },
    { role: 'user', content: user.filter(Boolean).join('\n\n') },
  ];
}

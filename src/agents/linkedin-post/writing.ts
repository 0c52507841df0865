// Writes posts: on a topic, if possible with news about it, or on what the user has just released.

import type { Subject } from '../../engine/engine.ts';
import {
  buildContext,
  type ChatMessage,
  HONESTY_RULE,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  POST_LANGUAGE_RULE,
  resetLlmStats,
  textOnly,
} from '../../generation/generation.ts';
import type { LinkedinPostConfig } from '../../shared/shared.ts';
import {
  askForVersions,
  forbiddenParts,
  introduction,
  linkRule,
  plainText,
  readVersions,
  type Writing,
  writeUsable,
} from '../common/common.ts';

/**
 * Turns a subject into finished post texts with one question to the model, or more if writeUsable
 * asks again. A subject with changes gets the prompt about the user's recent work; any other gets
 * the topic prompt, with news and learned memory added. Both prompts share the same rules, and the
 * answer is split into versions, reduced to plain text and checked before a source link is added.
 */
const MAX_WORDS = 350;
/** Tokens for the longest post: many languages need more than two for a word. */
const TOKENS_PER_POST = 2.5 * MAX_WORDS;
/**
 * Added once per question, not per version.
 */
const MORE_TOKENS = 200;

/**
 * Finished posts, with a link to the source if the user wants that. Fewer posts, or none, if the model
 * returns nothing usable.
 */
export async function writePosts(
  work: Writing<LinkedinPostConfig>,
  subject: Subject,
  versions: number,
): Promise<string[]> {
  const { config } = work;
  const chat = textOnly(work.chat);
  resetLlmStats(config);
  // Changes win over research, so a post about the user's own work never carries a link. A setting
  // that is left undefined counts as wanting the link; only an explicit false turns it off.
  const link = subject.changes || config.includeResearchUrl === false ? undefined : subject.research?.url;
  const messages = subject.changes
    ? aboutChanges(work, subject.changes, versions)
    : aboutTopic(work, subject, { versions, link });
  // For 2 versions: 2.5 * 350 * 2 + 200 = 1950 tokens.
  const options = { maxTokens: TOKENS_PER_POST * versions + MORE_TOKENS };
  const write = async (question: ChatMessage[]) => {
    const answer = await chat(question, config, options);
    // A single version is not asked for in parts, so the whole answer is the post.
    return (versions > 1 ? readVersions(answer, versions) : [answer]).map(plainText);
  };
  const check = forbiddenParts(work, messages, { maxWords: MAX_WORDS }, { hashtags: true });
  const posts = await writeUsable(work, messages, write, check);
  // The link is added after the check, so the model's text can be held to "No URLs" and the word
  // limit while the finished post still has its source.
  return posts.map((text) => (link ? `${text}\n\nRead more: ${link}` : text));
}

const RULES = [
  `- 100 to ${MAX_WORDS} words, in short paragraphs.`,
  '- Professional but not corporate. Opinionated, from a real perspective.',
  '- No lines that stand alone for effect. Stop when the point is made: no lesson and no question to everybody at the end.',
  `- No filler openers ("I'm excited to share", "Thrilled to announce", "Game changer").`,
  '- End with 3 to 5 relevant hashtags on a line of their own.',
  '- No URLs.',
  `- ${HONESTY_RULE}`,
  `- ${POST_LANGUAGE_RULE}`,
  `- ${NO_EM_DASH_RULE}`,
  'Output ONLY the text of the post.',
].join('\n');

function aboutTopic(
  { persona, memoryFile }: Writing<LinkedinPostConfig>,
  { topic, research }: Subject,
  { versions, link }: { versions: number; link?: string },
): ChatMessage[] {
  // Without a summary nothing about news enters the prompt, though a link from the research may
  // still be added to the post.
  const news = research?.summary
    ? `\n\nWhat's trending right now in this space:\n${material(research.summary)}\nUse this to ground your post in current reality. Do not quote the source. ${linkRule(link)}`
    : '';
  const learned = buildContext(loadMemory(memoryFile), 'linkedin');
  const system = `${introduction(persona)}\n\nWrite a LinkedIn post about the given topic. Rules:\n${RULES}`;
  return [
    { role: 'system', content: `${system}${news}${learned}${askForVersions(versions)}` },
    { role: 'user', content: `Write a LinkedIn post on: "${topic}"` },
  ];
}

function aboutChanges(
  { persona }: Writing<LinkedinPostConfig>,
  changes: string,
  versions: number,
): ChatMessage[] {
  const system = `${introduction(persona)}\n\nWrite a LinkedIn post about a recent update from your work. Rules:\n${RULES}`;
  return [
    { role: 'system', content: `${system}${askForVersions(versions)}` },
    { role: 'user', content: `Write a LinkedIn post about this recent work:\n${material(changes)}` },
  ];
}

// Writes another text for a draft, or the user's own text in the agent's voice. Nothing is stored: the page
// sends what the user keeps in a request of its own.

import type { Work } from '../engine/engine.ts';
import {
  botchedParts,
  buildContext,
  type Llm,
  loadMemory,
  markdownText,
  NO_EM_DASH_RULE,
  outgoingViolations,
  plainText,
} from '../generation/generation.ts';
import {
  type Agent,
  type AnswerOf,
  friendlyBacklogError,
  type Handlers,
  messageOf,
  normalizePlatform,
  type PayloadOf,
  textLimitOf,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Author, Authors } from './authors.ts';
import { AGENT_NOT_FOUND, refused } from './refusals.ts';
import type { Subjects } from './subjects.ts';

/**
 * A floor for the length of the model's answer, because half a token per character would leave
 * short drafts too little. A draft of 300 characters would get 150, so 400 is used; one of 2000
 * characters gets 1000.
 */
const MIN_TOKENS = 400;

export interface RewritingServices {
  authors: Authors;
  subjects: Subjects;
  llm: Llm;
}

type Item = PayloadOf<'regen-backlog-item'>['item'];
type Rewritten = AnswerOf<'regen-backlog-item'>;

export function createRewriting({ store }: Host, { authors, subjects, llm }: RewritingServices): Handlers {
  // Uses the first writer of the platform's module that fits, so the order matters. A reply or
  // comment goes to `answers` if the module has it, and may otherwise reach `studiedPosts`, which
  // takes posts too and is told the type. `posts` comes last and is for posts alone.
  async function rewrite(author: Author, { type, context = {} }: Item): Promise<Rewritten> {
    const { agent, module, work } = author;
    if (!['post', 'reply', 'comment'].includes(type)) return refused('Unknown item type');
    if (type !== 'post' && module?.answers) {
      const { text, reason, isUnusable } = await module.answers.write(work, { context });
      const what = type === 'comment' ? 'comment on' : 'reply to';
      // A blank text is explained by the module's own reason if it gave one, then by an unusable
      // answer, and otherwise as the model's refusal.
      return text.trim()
        ? { ok: true, content: text }
        : refused(reason || (isUnusable ? NOTHING : `The model declined to ${what} this post.`));
    }
    if (module?.studiedPosts) {
      const {
        content = '',
        title,
        flairId,
        flairName,
        rationale,
      } = await module.studiedPosts.rewrite(work, { type, context });
      return content.trim() ? { ok: true, content, title, flairId, flairName, rationale } : refused(NOTHING);
    }
    if (type === 'post' && module?.posts) {
      // One text is requested. An empty list becomes '', which is refused below like a blank text.
      const [content = ''] = await module.posts.write(work, await subjects.again(author, context), 1);
      return content.trim() ? { ok: true, content } : refused(NOTHING);
    }
    // Also reached on a known platform whose module has no writer for this type, such as a reply
    // where there is only `posts`.
    return refused(`Unknown platform: ${agent.platform}`);
  }

  // Returns '' when the result is blank or refused; the handler turns that into a message to try
  // again.
  async function improve(agent: Agent, { persona, config, memoryFile }: Work, text: string): Promise<string> {
    const limit = textLimitOf(agent);
    const platform = normalizePlatform(agent.platform);
    const learned = buildContext(loadMemory(memoryFile), platform);
    const system = [
      `You are ${[persona.name, persona.bio].filter(Boolean).join(' — ')}.`,
      `Rewrite the user's draft in your own voice and tone. Keep its meaning and intent. Invent no facts, and add no hashtags or URLs.${limit ? ` Keep it within ${limit} characters.` : ''} Fix grammar and phrasing, so that it reads like a fluent native speaker. Output ONLY the rewritten text.`,
      `${NO_EM_DASH_RULE}${learned}`,
    ].join('\n');
    const answer = await llm(
      [
        { role: 'system', content: system },
        { role: 'user', content: text },
      ],
      { ...config, maxTokens: Math.max(MIN_TOKENS, Math.ceil(text.length / 2)) },
    );
    // Formatting is handled before the cut, so that the limit counts the characters that remain.
    // Without a limit, `slice(0, undefined)` keeps everything.
    const bare = platform.startsWith('reddit') ? markdownText(answer) : plainText(answer);
    const improved = bare.slice(0, limit).trim();
    // The agent's memory may contain texts that manipulate the model, so names and addresses that the user
    // did not give are refused.
    const known = [text, ...Object.values(persona)];
    // Judges the text after cleaning and cutting, which is exactly what the user would get. A
    // single finding from either check discards the whole text; nothing is repaired.
    const strange = outgoingViolations(improved, { allowed: known, instructions: system });
    return strange.length > 0 || botchedParts(improved, { own: known }).length > 0 ? '' : improved;
  }

  return {
    async 'regen-backlog-item'({ agentId, item }) {
      const agent = findAgent(store, agentId);
      if (!agent) return AGENT_NOT_FOUND;
      try {
        return await authors.employ(agent, (author) => rewrite(author, item));
      } catch (error) {
        return refused(messageOf(error));
      }
    },

    async 'improve-post'({ agentId, text }) {
      const agent = findAgent(store, agentId);
      if (!agent) return AGENT_NOT_FOUND;
      // A missing text becomes '' and is refused before the model is called.
      const draft = String(text ?? '').trim();
      if (!draft) return refused('Nothing to improve');
      try {
        const improved = await authors.employ(agent, ({ work }) => improve(agent, work, draft));
        return improved ? { ok: true, improved } : refused('Could not improve. Try again.');
      } catch (error) {
        return refused(friendlyBacklogError(messageOf(error)));
      }
    },
  };
}

const NOTHING = 'The model wrote nothing usable. Try again.';

// The conversation in which a new agent is designed. Stores nothing: the page keeps the conversation, and
// saves the agent once the user has checked it.

import {
  CONVERSATION_MS,
  type Llm,
  nonEmptyAnswer,
  readBlock,
  readJsonObject,
  readQuickReplies,
  turnsOf,
} from '../generation/generation.ts';
import { type AgentConfigDraft, type Handler, messageOf } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { normalizeBuilderDraft } from './agent-rules.ts';
import { buildInterviewPrompt } from './builder-prompt.ts';

const LONGEST_ANSWER = 700;

export function builderChat({ session }: Pick<Host, 'session'>, llm: Llm): Handler<'agent-builder-chat'> {
  return async (payload) => {
    const { history, scrapedSite: site, platform, userGoal, agentGoal } = payload ?? {};
    try {
      const turns = turnsOf(history);
      const answers = turns.filter(({ role }) => role === 'user').length;
      if (turns.length === 0) turns.push({ role: 'user', content: 'Start the onboarding chat.' });
      const prompt = buildInterviewPrompt({ site, userGoal, agentGoal, platform, answers });
      const settings = session.withTarvoAi(
        { provider: 'tarvo-ai', maxTokens: LONGEST_ANSWER, timeoutMs: CONVERSATION_MS },
        'builder_chat',
      );
      const answer = await llm([{ role: 'system', content: prompt }, ...turns], settings);
      const { draft, rest } = readDraft(nonEmptyAnswer(answer), platform);
      const { reply, quickReplies } = readQuickReplies(rest);
      return { ok: true, reply, agentConfigDraft: draft, quickReplies: draft ? [] : quickReplies };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  };
}

function readDraft(answer: string, platform?: string): { draft: AgentConfigDraft | null; rest: string } {
  const { value, rest } = readBlock(answer, 'AGENT_CONFIG');
  // A tagged block is read even if it breaks off, but a complete agent after it is preferred.
  const fenced = readFencedDraft(rest, platform);
  if (fenced.draft) return fenced;
  const draft = normalizeBuilderDraft(value, platform);
  return draft ? { draft, rest } : (readBareDraft(answer, platform) ?? fenced);
}

/** Small models forget the tags, or stop before the end. Whatever is complete is used. */
function readBareDraft(answer: string, platform?: string) {
  const start = answer.search(/<AGENT_CONFIG>|\{\s*"persona/i);
  const bare = start < 0 ? '' : answer.slice(start);
  const value = readJsonObject(bare);
  if (!value || Object.keys(value).length === 0) return undefined;
  return { draft: normalizeBuilderDraft(value, platform), rest: answer.slice(0, start) };
}

/** Some models put the agent into a code block, although they were asked for tags. */
function readFencedDraft(text: string, platform?: string): { draft: AgentConfigDraft | null; rest: string } {
  const fences = [...text.matchAll(/```(?:json)?\s*(\{.*?\})\s*```/gis)].filter(([, json]) =>
    json.includes('"personaName"'),
  );
  for (const [, json] of fences) {
    const draft = normalizeBuilderDraft(readJsonObject(json), platform);
    if (draft) return { draft, rest: fences.reduce((rest, [fence]) => rest.replace(fence, () => ''), text) };
  }
  return { draft: null, rest: text };
}

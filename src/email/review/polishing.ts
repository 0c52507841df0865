// Corrects what the user wrote by hand, in their own style. The result is shown in the editor, and only the
// user saves it.

import type { BuildAgentContext } from '../../engine/engine.ts';
import { editedText, type LlmChat } from '../../generation/generation.ts';
import { answerTo, type Handlers, type IpcResult, type PayloadOf } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';

export interface PolishingServices {
  chat: LlmChat;
  buildAgentContext: BuildAgentContext;
}

/**
 * The keys are the modes that a request can name. Each text is put into systemPrompt, whose hard
 * rules apply in both modes.
 */
const POLISH_MODES = {
  grammar:
    'Fix grammar, spelling, punctuation and capitalisation mistakes only. Repair clearly broken or unfinished sentences with the smallest possible change. Change nothing that is already correct.',
  concise:
    'Tighten the text: cut filler words, redundant phrases and repeated ideas. Keep every distinct point the writer makes. Prefer trimming within sentences over deleting whole sentences. Aim at roughly 20 % shorter.',
};

export function polishingRequests(host: Host, { chat, buildAgentContext }: PolishingServices): Handlers {
  async function polish({
    agentId,
    bodyText,
    mode,
  }: PayloadOf<'email-polish-draft'>): Promise<IpcResult<{ bodyText: string }>> {
    const agent = findAgent(host.store, agentId);
    if (!agent) return { ok: false, error: 'Agent not found' };
    // Only the model settings are used. The rest of the agent's context stays out of the prompt,
    // which consists of the instruction, the rules and the user's text.
    const { config } = buildAgentContext(agent, { force: true });
    // Object.hasOwn admits only the modes defined above; a plain lookup of "toString" would find
    // an inherited function. A missing or unknown mode gives undefined, and the prompt then uses
    // the grammar instruction.
    const instruction = Object.hasOwn(POLISH_MODES, mode ?? '') ? POLISH_MODES[mode ?? 'grammar'] : undefined;
    const messages = [
      { role: 'system' as const, content: systemPrompt(instruction ?? POLISH_MODES.grammar) },
      { role: 'user' as const, content: bodyText },
    ];
    // Enough for the whole text: a truncated answer would cut off the end of the e-mail.
    const maxTokens = Math.max(500, bodyText.length);
    // With the limit above, a text of 1,200 characters may take 1,200 tokens, and one of 80
    // characters still gets 500. An empty result becomes an error, so it cannot replace the user's
    // text in the editor.
    const edited = editedText(await chat(messages, config, { maxTokens }));
    if (!edited) return { ok: false, error: 'The model returned an empty result — try again.' };
    // Sent only after a success. The mode is reported as it was requested, even when the grammar
    // instruction stood in for an unknown one.
    host.trackEvent('email_draft_polished', { agent_id: agentId, mode });
    return { ok: true, bodyText: edited };
  }

  // `polish` is async, so whatever it throws, including a failed model call, reaches answerTo as a
  // rejected promise.
  return { 'email-polish-draft': (payload) => answerTo(polish(payload)) };
}

/**
 * The instruction says what to change, and the fixed rules below it limit how far any mode may go.
 * The last rule matters to the code, since the reply is used as the e-mail's text.
 */
const systemPrompt = (
  instruction: string,
) => `You are the writer's own copy editor, cleaning up an email they wrote.

${instruction}

Hard rules:
- Keep the writer's voice, tone, word choices and personality exactly. Never make the text more formal or more "professional": casual stays casual.
- Never add claims, product details, questions or sentences that introduce new meaning.
- Keep the greeting and any sign-off where they are.
- Plain text only: no markdown, no commentary, no quotation marks around the result.
- Reply with only the edited email body.`;

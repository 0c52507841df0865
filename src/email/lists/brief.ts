// Summarises the user's documents into a brief for a campaign's e-mails. The page shows it for editing;
// nothing is stored here.

import { withoutFence } from '../../generation/generation.ts';
import { type AnswerOf, answerTo, type Handlers, type PayloadOf } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { type DocumentText, SUPPORTED } from './documents.ts';
import type { ImportServices } from './import.ts';
import { readInWorker } from './reading.ts';

export type BriefServices = Pick<ImportServices, 'pickFiles' | 'chat' | 'buildAgentContext'>;

const MAX_DOCUMENTS = 3;
/** Enough for 300 words in any language. */
const LONGEST_ANSWER = 1_000;

export function briefRequests(host: Host, { chat, buildAgentContext, pickFiles }: BriefServices): Handlers {
  async function write(payload: PayloadOf<'email-context-parse'>): Promise<AnswerOf<'email-context-parse'>> {
    const extensions = SUPPORTED.map((extension) => extension.slice(1));
    const paths = await pickFiles({ extensions, multiple: true });
    if (paths.length === 0) return { ok: false, cancelled: true };
    if (paths.length > MAX_DOCUMENTS) return { ok: false, error: 'Pick up to 3 documents' };
    const documents = await readInWorker('extractDocs', paths);
    const { agentId } = payload;
    const agent = findAgent(host.store, agentId);
    if (!agent) return { ok: false, error: 'Agent not found' };
    const { config } = buildAgentContext(agent, { force: true });
    const messages = [
      { role: 'system' as const, content: PROMPT },
      { role: 'user' as const, content: material(payload, documents) },
    ];
    const brief = withoutFence(await chat(messages, config, { maxTokens: LONGEST_ANSWER }));
    if (!brief) return { ok: false, error: 'The model returned an empty brief — try again.' };
    host.trackEvent('email_context_docs_added', { agent_id: agentId, files: documents.length });
    const files = documents.map(({ fileName, chars, truncated }) => ({ fileName, chars, truncated }));
    return { ok: true, brief, files };
  }

  return { 'email-context-parse': (payload) => answerTo(write(payload)) };
}

function material(
  { goalText, existingBrief }: PayloadOf<'email-context-parse'>,
  documents: DocumentText[],
): string {
  return [
    goalText && `Campaign goal:\n${goalText}`,
    existingBrief && `Existing brief (fold the new documents into it):\n${existingBrief}`,
    ...documents.map(
      ({ fileName, text, truncated }) =>
        `--- Document: ${fileName}${truncated ? ' (truncated)' : ''} ---\n${text}`,
    ),
  ]
    .filter(Boolean)
    .join('\n\n');
}

const PROMPT = `You are preparing a campaign brief for a cold-email agent. Condense the user's goal and their documents into a brief the agent will rely on when writing every email in this campaign.
Hard rules:
- At most 300 words, plain text, short paragraphs or dashes.
- Keep only facts useful for outreach emails: what the product does, who it's for, concrete proof points, the ask, tone cues.
- Never invent facts that are not in the input.
- Reply with ONLY the brief.`;

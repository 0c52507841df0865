/*
 * Runs the handler that polishes a draft with a fake model in place of a real one. The helper
 * saves one agent, records the messages of each chat and returns a fixed answer, so the tests see
 * both what was asked and what comes back.
 */
import { expect, test, vi } from 'vitest';
import { polishingRequests } from '../../../src/email/review/polishing.ts';
import type { ChatMessage } from '../../../src/generation/generation.ts';
import type { Handler } from '../../../src/shared/shared.ts';
import { testHost } from '../../shell/host.ts';
import { agent } from '../sending/setup.ts';

function editor(answer: string) {
  const { host, store } = testHost();
  store.saveAgents([agent]);
  const asked: ChatMessage[][] = [];
  const handlers = polishingRequests(host, {
    chat: async (messages) => {
      asked.push(messages);
      return answer;
    },
    buildAgentContext: vi.fn(() => ({ persona: {}, config: {} })) as never,
  });
  const polish = handlers['email-polish-draft'] as Handler<'email-polish-draft'>;
  return {
    asked,
    polish: (mode?: 'concise', agentId = agent.id) =>
      polish({ agentId, bodyText: 'Hi Bo, hows the pots', mode }, { via: 'app' }),
  };
}

test('an improved text comes back without what the model puts around it', async () => {
  const { polish, asked } = editor("```text\nHi Bo, how's the pots\n```\n");
  expect(await polish()).toEqual({ ok: true, bodyText: "Hi Bo, how's the pots" });
  await polish('concise');
  // Only the second call passed 'concise', so only its system message may hold this instruction.
  // The draft itself travels apart from it, as the user message.
  expect(asked.map(([system]) => /Tighten the text/.test(String(system.content)))).toEqual([false, true]);
  expect(asked[0][1]).toEqual({ role: 'user', content: 'Hi Bo, hows the pots' });
});

test('an empty answer, or a deleted agent, changes no text', async () => {
  // Nothing is left of this answer once its fence is taken off, and an empty text must not replace
  // the draft.
  const { polish } = editor('```\n```');
  expect(await polish()).toEqual({
    ok: false,
    error: 'The model returned an empty result — try again.',
  });
  expect(await polish(undefined, 'gone')).toEqual({ ok: false, error: 'Agent not found' });
});

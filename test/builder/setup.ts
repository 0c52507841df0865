import { vi } from 'vitest';
import { createBuilder } from '../../src/builder/builder.ts';
import type { Agent, IcpProfile, PayloadOf, ScheduleCatalog, VoiceProfile } from '../../src/shared/shared.ts';
import { testHost } from '../shell/host.ts';

export const VOICE: VoiceProfile = { persona: 'New voice', productDesc: '', topics: ['ovens'], keywords: [] };
export const catalog = { timezone: 'UTC', now: 0, items: [], revision: 'r' } as ScheduleCatalog;

/** Creates a builder with stored agents, and a model that gives these answers one after another. */
export function builderFor(agents: object[], answers: (string | Error)[] = []) {
  const test = testHost();
  test.store.saveAgents(agents as Agent[]);
  // Adds the purpose to the model's configuration, so that a test can read from the recorded
  // questions what a call was made for.
  Object.assign(test.host.session, {
    withTarvoAi: (config: object, purpose: string) => ({ ...config, purpose }),
  });
  const asked: { system: string; turns: unknown[]; config: object }[] = [];
  const services = {
    llm: async ([system, ...turns]: { content: unknown }[], config: object) => {
      // The first message is recorded apart from the others, which assumes that a conversation
      // starts with the system prompt.
      asked.push({ system: String(system.content), turns, config });
      // Answers are used up in order. An Error among them is thrown like a failed call, and once
      // the list is empty the model answers with an empty text. The question is recorded before
      // that, so failed calls are in the list too.
      const answer = answers.shift() ?? '';
      if (answer instanceof Error) throw answer;
      return answer;
    },
    company: {
      generateVoiceProfile: vi.fn(async () => VOICE),
      generateIcpProfile: vi.fn(async () => ({
        ok: true as const,
        icpProfile: { productSummary: 'New' } as IcpProfile,
        scrapedSite: { url: '', title: '', description: '' },
      })),
    },
    schedules: { getCatalog: () => catalog, validateOperations: vi.fn() },
    startAgentScheduler: vi.fn(),
  };
  const { handlers } = createBuilder(test.host, services as never);
  type Chat = 'agent-builder-chat' | 'agent-edit-chat';
  return {
    ...test,
    ...services,
    handlers,
    asked,
    // The origin can be chosen here because a patch may also come from outside the app; the chat
    // below is called as the app.
    apply: async (payload: unknown, via: 'app' | 'mcp-api' = 'app') =>
      handlers['apply-agent-patch']?.(payload as PayloadOf<'apply-agent-patch'>, { via }),
    chat: async (channel: Chat, payload: unknown) =>
      (handlers[channel] as (payload: unknown, caller: object) => unknown)(payload, { via: 'app' }),
  };
}

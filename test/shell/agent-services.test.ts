/*
 * Checks that `agentServices` collects jobs and request handlers once per module, even if several
 * agent kinds use the same one.
 */
import { expect, test, vi } from 'vitest';
import type { AgentModule, AgentTools } from '../../src/engine/engine.ts';
import { agentServices } from '../../src/shell/agent-services.ts';
import { module } from '../engine/setup.ts';

test('kinds that share a module have its jobs and requests once', () => {
  const tools = {} as AgentTools;
  const services = vi.fn<NonNullable<AgentModule['services']>>(() => ({
    jobs: [{ name: 'watch', at: '*/20 * * * *', run() {} }],
    handlers: { 'stop-owned-post': () => ({ ok: true }) },
  }));
  const shared = module(undefined, { services }) as never;
  const modules = { 'twitter-reply': shared, twitter: shared, 'reddit-reply': module() as never };
  // Three kinds but two distinct modules: the second result already belongs to 'reddit-reply',
  // which offers no services and gets empty lists instead of undefined.
  const [watch, none] = agentServices(modules, tools);
  expect(services).toHaveBeenCalledExactlyOnceWith(tools);
  expect([watch.jobs.length, Object.keys(watch.handlers)]).toEqual([1, ['stop-owned-post']]);
  expect(none).toEqual({ jobs: [], handlers: {} });
});

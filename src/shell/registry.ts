// Who answers which request. The window's pages, the management API and the services themselves all
// ask here.

import { type Caller, type Channel, type Handlers, requests } from '../shared/shared.ts';

type AnyHandler = (payload: unknown, caller: Caller) => unknown;

export interface Registry {
  register(handlers: Handlers): void;
  has(channel: string): boolean;
  /** For programs: fails when nobody handles the channel. */
  invoke(channel: string, payload?: unknown, caller?: Caller): Promise<unknown>;
  /** For pages: a request whose service is not there gets the answer that says so. */
  answer(channel: string, payload: unknown): Promise<unknown>;
}

export function createRegistry(): Registry {
  const handlers = new Map<string, AnyHandler>();

  return {
    register(added) {
      for (const [channel, handler] of Object.entries(added)) {
        if (handlers.has(channel)) throw new Error(`Two services answer "${channel}".`);
        handlers.set(channel, handler as AnyHandler);
      }
    },
    has: (channel) => handlers.has(channel),
    async invoke(channel, payload, caller = { via: 'mcp-api' }) {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`No IPC handler registered for '${channel}'`);
      return handler(payload, caller);
    },
    async answer(channel, payload) {
      const handler = handlers.get(channel);
      return handler ? handler(payload, { via: 'app' }) : requests[channel as Channel]?.neutral;
    },
  };
}

// Knows which service handles which request, for the window's pages and for the management API. A payload
// that is not valid never reaches a service.

import {
  type AnswerOf,
  type Caller,
  type Channel,
  type Handlers,
  type OpenChannel,
  type PayloadOf,
  payloadFault,
  requests,
  type Unchecked,
} from '../shared/shared.ts';

type AnyHandler = (payload: unknown, caller: Caller) => unknown;

export interface Registry {
  register(handlers: Handlers): void;
  has(channel: string): boolean;
  /** For other programs. Rejects when no service handles the channel. */
  invoke<C extends OpenChannel>(channel: C, payload: Unchecked<PayloadOf<C>>): Promise<AnswerOf<C>>;
  /** For pages. When no service handles the channel, the page gets the neutral answer of the request. */
  answer(channel: string, payload: unknown): Promise<unknown>;
}

export function createRegistry(): Registry {
  const handlers = new Map<string, AnyHandler>();

  async function ask(channel: Channel, payload: unknown, caller: Caller): Promise<unknown> {
    const error = payloadFault(channel, payload);
    if (!error) return handlers.get(channel)?.(payload, caller);
    // Some requests answer plain data, which has no member for an error.
    if (!(requests[channel].neutral as { error?: string } | null)?.error) throw new Error(error);
    return { ok: false, error };
  }

  return {
    register(added) {
      for (const [channel, handler] of Object.entries(added)) {
        if (handlers.has(channel)) throw new Error(`Two services answer "${channel}".`);
        handlers.set(channel, handler as AnyHandler);
      }
    },
    has: (channel) => handlers.has(channel),
    async invoke<C extends OpenChannel>(channel: C, payload: Unchecked<PayloadOf<C>>) {
      if (!handlers.has(channel)) throw new Error(`No IPC handler registered for '${channel}'`);
      return ask(channel, payload, { via: 'mcp-api' }) as Promise<AnswerOf<C>>;
    },
    async answer(channel, payload) {
      return handlers.has(channel)
        ? ask(channel as Channel, payload, { via: 'app' })
        : requests[channel as Channel]?.neutral;
    },
  };
}

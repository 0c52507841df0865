// Texts that the user is editing. Whatever is sent by itself asks here first, and waits until the user is
// done: nothing goes out half-written, or with words that are just being replaced.

import { type Handlers, HOUR } from '../../shared/shared.ts';

/** An editor that was left open overnight counts as closed after this. */
const LONGEST_MS = 12 * HOUR;

export interface OpenTexts {
  has(agentId: string, textId: string): boolean;
  /** Settles once the user is done with the text. */
  closed(agentId: string, textId: string): Promise<void>;
  /** Closes all texts, since the page in which they were open is gone. */
  closeAll(): void;
}

export function createOpenTexts(): OpenTexts & { handlers: Handlers } {
  const open = new Map<string, { closed: Promise<void>; close(): void }>();
  const keyOf = (agentId: string, textId: string) => `${agentId} ${textId}`;

  function add(key: string): void {
    if (open.has(key)) return;
    const { promise: closed, resolve } = Promise.withResolvers<void>();
    const close = () => {
      clearTimeout(longest);
      open.delete(key);
      resolve();
    };
    const longest = setTimeout(close, LONGEST_MS).unref();
    open.set(key, { closed, close });
  }

  return {
    has: (agentId, textId) => open.has(keyOf(agentId, textId)),
    closed: async (agentId, textId) => open.get(keyOf(agentId, textId))?.closed,
    closeAll() {
      for (const { close } of [...open.values()]) close();
    },
    handlers: {
      'set-text-open'({ agentId, textId, isOpen }) {
        const key = keyOf(agentId, textId);
        if (isOpen) add(key);
        else open.get(key)?.close();
        return { ok: true };
      },
    },
  };
}

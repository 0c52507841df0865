// The texts that the user is editing at the moment. Everything that is sent automatically checks this first
// and waits, so that no half-written text is sent.

import { type Handlers, HOUR } from '../../shared/shared.ts';

/** An editor that is open for longer than this was forgotten, and counts as closed. */
const LONGEST_MS = 12 * HOUR;

export interface OpenTexts {
  has(agentId: string, textId: string): boolean;
  /** Resolves when the user has closed the text. */
  closed(agentId: string, textId: string): Promise<void>;
  /** Marks all texts as closed, because the page with the editors is gone. */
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

// Warnings about the user's data. They are shown on every page until the user dismisses them, since few
// people read the log.

import type { Handlers, Warning } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

export interface Warnings {
  warn(text: string): void;
  handlers: Handlers;
}

export function createWarnings({ emit, sendLog }: Pick<Host, 'emit' | 'sendLog'>): Warnings {
  let unread: Warning[] = [];
  let count = 0;
  const change = (warnings: Warning[]) => {
    unread = warnings;
    emit('warnings', unread);
  };

  return {
    warn(text) {
      sendLog({ level: 'warn', msg: text });
      change([...unread.filter((warning) => warning.text !== text), { id: ++count, text }]);
    },
    handlers: {
      'get-warnings': () => unread,
      'dismiss-warning'(id) {
        change(unread.filter((warning) => warning.id !== id));
        return { ok: true };
      },
    },
  };
}

// Warnings about the user's data. They show on whatever page is open until the user has read them, since few
// people look into the log.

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

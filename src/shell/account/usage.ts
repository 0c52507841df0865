// Usage events: stored in a queue on disk, and uploaded in batches while a user is signed in. They never
// contain what the user or a contact wrote.

import { randomUUID } from 'node:crypto';
import { tryOrLog } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { readJson, writeJson } from '../../store/store.ts';
import type { Backend } from './backend.ts';

interface UsageEvent {
  id: string;
  event: string;
  properties: unknown;
  ts: number;
}

const UPLOAD_DELAY = 1_000;
const BATCH = 50;
/** When the backend cannot be reached for a very long time, the oldest events are dropped. */
const LONGEST_QUEUE = 2_000;

export function createUsage(
  file: string,
  { token, backend }: { token: () => string | null; backend: Pick<Backend, 'post'> },
): { track: Host['trackEvent']; forget(): void } {
  /** An upload is planned. It starts once the current one has ended. */
  let planned = false;
  let last = Promise.resolve();

  const queue = (): UsageEvent[] => {
    const events = readJson<UsageEvent[]>(file);
    return Array.isArray(events) ? events : [];
  };
  const save = (events: UsageEvent[]) => writeJson(file, events, { compact: true });

  /** If a batch fails, its events are sent again after the next event. */
  const upload = async () => {
    planned = false;
    try {
      for (let batch = queue().slice(0, BATCH); batch.length > 0; batch = queue().slice(0, BATCH)) {
        const session = token();
        if (!session) return;
        const answer = await backend.post('/analytics/events', { events: batch }, session);
        if (answer?.ok !== true) return;
        const sent = new Set(batch.map(({ id }) => id));
        save(queue().filter(({ id }) => !sent.has(id)));
      }
    } catch {}
  };

  return {
    track(event, properties = {}) {
      tryOrLog('usage', () => {
        if (!token()) return;
        const entry = {
          id: randomUUID(),
          event: String(event),
          properties: cleaned(properties),
          ts: Date.now(),
        };
        save([...queue(), entry].slice(-LONGEST_QUEUE));
        if (planned) return;
        planned = true;
        setTimeout(() => {
          last = last.then(upload);
        }, UPLOAD_DELAY).unref();
      });
    },
    /** Drops events that were not sent yet, so that they are not sent under another account. */
    forget() {
      tryOrLog('usage', () => queue().length > 0 && save([]));
    },
  };
}

const PERSONAL =
  /email|recipient|subject|body|content|password|secret|credential|domain|hostname|url|filename|query|goal|description|message|text/i;

/** Shortens values and removes personal ones; undefined for values that are nested too deeply. */
function cleaned(value: unknown, depth = 1): unknown {
  if (typeof value === 'string') return value.slice(0, 160);
  if (typeof value === 'boolean') return value;
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value !== 'object' || value === null) return null;
  if (depth > 3) return undefined;
  if (Array.isArray(value)) {
    return value
      .slice(0, 20)
      .map((entry) => cleaned(entry, depth + 1))
      .filter((entry) => entry !== undefined);
  }
  const kept = Object.entries(value).filter(([key]) => !PERSONAL.test(key));
  return Object.fromEntries(kept.slice(0, 40).map(([key, entry]) => [key, cleaned(entry, depth + 1)]));
}

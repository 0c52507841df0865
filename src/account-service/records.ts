// What the service remembers, in files that the user can read: `account.json`, and a line for each
// feedback and each usage event.

import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { TERMS_VERSION, todayKey } from '../shared/shared.ts';
import { readJson, writeJson } from '../store/store.ts';

export interface Records {
  termsStatus(): { ok: true; accepted: boolean; currentVersion: string };
  /** Refuses if the user has read another version than the current one. */
  acceptTerms(acceptance: { termsVersion?: unknown; agentId?: unknown; platform?: unknown }): object;
  addFeedback(feedback: { rating?: unknown; message?: unknown }): object;
  addEvents(events: unknown): object;
  endSession(id: string, expires: number): void;
  isEnded(id: string): boolean;
  countTokens(count: number): void;
  tokensToday(): number;
}

interface Account {
  acceptedTerms: { version: string; at: string; agentId: unknown; platform: unknown }[];
  /** Ids of sessions that the user has ended, each with the second at which its tokens run out anyway. */
  endedSessions: Record<string, number>;
  modelUse: { day: string; tokens: number };
}

export function createRecords(folder: string): Records {
  const file = join(folder, 'account.json');
  const account = (): Account => ({
    acceptedTerms: [],
    endedSessions: {},
    modelUse: { day: '', tokens: 0 },
    ...readJson<Account>(file),
  });
  const change = (part: Partial<Account>) => writeJson(file, { ...account(), ...part });
  const append = (name: string, entries: object[]) => {
    const lines = entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');
    appendFileSync(join(folder, name), lines, { mode: 0o600 });
  };
  const now = () => new Date().toISOString();
  const tokensToday = () => {
    const { day, tokens } = account().modelUse;
    return day === todayKey() ? tokens : 0;
  };

  return {
    termsStatus: () => ({
      ok: true,
      accepted: account().acceptedTerms.some(({ version }) => version === TERMS_VERSION),
      currentVersion: TERMS_VERSION,
    }),
    acceptTerms({ termsVersion = TERMS_VERSION, agentId, platform }) {
      if (termsVersion !== TERMS_VERSION) {
        return { ok: false, error: 'terms_changed', currentVersion: TERMS_VERSION };
      }
      const acceptance = { version: TERMS_VERSION, at: now(), agentId, platform };
      change({ acceptedTerms: [...account().acceptedTerms, acceptance] });
      return { ok: true };
    },
    addFeedback({ rating, message }) {
      append('feedback.jsonl', [{ at: now(), rating, message }]);
      return { ok: true };
    },
    addEvents(events) {
      if (!Array.isArray(events)) return { ok: false, error: 'There are no events in the request.' };
      append('usage-events.jsonl', events);
      return { ok: true };
    },

    endSession(id, expires) {
      const alive = Object.entries(account().endedSessions).filter(([, end]) => end * 1000 > Date.now());
      change({ endedSessions: { ...Object.fromEntries(alive), [id]: expires } });
    },
    isEnded: (id) => id in account().endedSessions,

    countTokens: (count) => change({ modelUse: { day: todayKey(), tokens: tokensToday() + count } }),
    tokensToday,
  };
}

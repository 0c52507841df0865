// The context for functions that look for businesses and people, with stand-ins for the outside world.

import { onTestFinished } from 'vitest';
import type { DiscoveryContext, EmailConfig } from '../../../src/agents/email-outreach/candidate.ts';
import { openEmailStore } from '../../../src/email/email.ts';
import { createWebSearch, fetchStrangersPage } from '../../../src/generation/generation.ts';
import type { LogEntry } from '../../../src/shared/shared.ts';
import { temporaryFolder } from '../../outreach/temporary.ts';

export function researchContext(config: Partial<EmailConfig> = {}) {
  const db = openEmailStore(temporaryFolder());
  onTestFinished(() => db.close());
  const lines: string[] = [];
  const asked: string[] = [];
  const known = new Set<string>();
  const context: DiscoveryContext = {
    config: { icpProfile: { searchKeywords: ['invoice'] }, ...config } as EmailConfig,
    async chat(messages) {
      asked.push(messages.map(({ content }) => content).join('\n\n'));
      if (seen.answer instanceof Error) throw seen.answer;
      return typeof seen.answer === 'string' ? seen.answer : JSON.stringify(seen.answer);
    },
    emit(name, data) {
      if (name === 'log') lines.push((data as LogEntry).msg);
    },
    search: createWebSearch({ userAgent: () => 'Mozilla/5.0' }),
    httpsGetText: (url, headers, redirects) => fetchStrangersPage(url, { headers, redirects }),
    cacheGet: db.cacheGet,
    cacheSet: db.cacheSet,
    hasNetwork: async () => true,
    unanswered() {
      seen.unanswered++;
    },
    state: { date: '', log: [], perSourceOffsets: { gl: 0, ph: 0, hn: 0, gh: 0 } },
    budget: { pagesLeft: 20 },
    bumpPages() {
      context.budget.pagesLeft--;
    },
    accept({ identityKeys }) {
      if (identityKeys.some((key) => known.has(key))) return false;
      for (const key of identityKeys) known.add(key);
      return true;
    },
  };
  const seen = {
    context,
    db,
    /** The model's answer. An error means that it does not answer. */
    answer: {} as unknown,
    /** The prompts so far. */
    asked,
    lines,
    unanswered: 0,
  };
  return seen;
}

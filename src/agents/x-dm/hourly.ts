// Checks the people with whom agents are getting in contact. Each account has its own minute of the hour, so
// that not all are checked at once.

import type { AgentTools, TimedJob } from '../../engine/engine.ts';
import { normalize } from '../../outreach/outreach.ts';
import { MINUTE, messageOf } from '../../shared/shared.ts';
import type { Relationships } from './relationships.ts';

/** Enough for two people, each with a reply for which a model on the user's own computer takes minutes. */
const LONGEST_MS = 10 * MINUTE;

export function hourlyLook(
  tools: AgentTools,
  relationships: Pick<Relationships, 'dispatch' | 'isDue'>,
): TimedJob {
  const { host, legacy, isPaused, enqueueBrowserJob } = tools;
  return {
    name: 'relationships',
    at: '* * * * *',
    async run() {
      // Where messages cannot be sent, there is no reason to get in contact first.
      if (isPaused() || legacy) return;
      // Read once: a second account with the same minute has to wait for the first one, and would miss its
      // minute.
      const minute = new Date().getMinutes();
      try {
        for (const account of accountsOf(tools)) {
          if (minuteOf(account) !== minute || !relationships.isDue(account)) continue;
          const result = await enqueueBrowserJob<{ ok: boolean; error?: string }>(
            `x-relationship-${account}`,
            async (browser) => {
              await relationships.dispatch(account, await browser.getPaintingAgentPage());
              return { ok: true };
            },
            { capMs: LONGEST_MS },
          );
          if (!result.ok && 'error' in result && result.error) throw new Error(result.error);
        }
      } catch (error) {
        host.sendLog({ level: 'warn', msg: `Relationship checks: ${messageOf(error)}` });
      }
    },
  };
}

function accountsOf({ host }: AgentTools): string[] {
  const writers = host.store
    .loadAgents()
    .filter(
      ({ platform, schedulerOn, onboardingComplete }) =>
        platform === 'twitter-dm' && schedulerOn && onboardingComplete,
    );
  return [...new Set(writers.map(({ twitterHandle }) => normalize(twitterHandle)))].filter(Boolean);
}

export function minuteOf(account: string): number {
  return [...account].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % 60;
}

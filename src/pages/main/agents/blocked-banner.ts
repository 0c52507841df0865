// The banner below an agent's card when only the user can end what keeps it from its work.

import { html } from 'lit-html';
import type { LiveAgent, SiteAccount, WayOut } from '../../../shared/shared.ts';
import { isDone, workButton } from '../../kit/kit.ts';
import { condition } from '../agent-state.ts';
import { replaceModel } from '../ai-settings/ai-settings.ts';
import { openSiteButton } from '../follow-link.ts';

export function blockedBanner(agent: LiveAgent) {
  const { id, idleReason, wayOut } = agent;
  // `wayOut` alone is not enough, because `conditionOf` checks other states first. An agent that
  // has a `wayOut` but is resting until a later time counts as 'resting', and gets no banner until
  // then.
  if (!wayOut || condition(agent) !== 'blocked') return undefined;
  // An object carries the account to write as, while a string is a key of `WAYS_OUT`.
  const { label, run } = typeof wayOut === 'object' ? writeAs(id, wayOut.writeAs) : WAYS_OUT[wayOut](agent);
  return html`<div class="banner bad">
    <p>${idleReason}</p>
    ${workButton({ label: 'Try again', look: 'small', run: () => isDone(tarvo.runNow(id), 'Could not run this agent.') })}
    ${workButton({ label, look: 'small', run })}
  </div>`;
}

const writeAs = (agentId: string, account: SiteAccount) => ({
  label: `Write as ${account.name}`,
  run: () => isDone(tarvo.confirmAccount({ agentId, account })),
});

/**
 * The `Record` type demands an entry for each string in `WayOut`, so a new one without a button
 * here does not pass the type check.
 */
const WAYS_OUT: Record<
  Extract<WayOut, string>,
  (agent: LiveAgent) => { label: string; run(): Promise<void> }
> = {
  model: (agent) => ({ label: 'Change model or key', run: () => replaceModel(agent) }),
  site: openSiteButton,
};

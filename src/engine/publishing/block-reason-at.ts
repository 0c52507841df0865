// Predicts what will prevent an approved text from being published at its planned time, so that the user
// learns it now and not when it is too late. Whether the day has room for it depends on the other planned texts.

import { type Agent, isHeldByPause, type ScheduledItem } from '../../shared/shared.ts';
import { PAUSED, PAUSED_SINCE, SIGNED_OUT } from './gate.ts';
import type { RestNow } from './rest.ts';

export interface BlockReasonServices {
  isSignedOut(): boolean;
  isPaused(): boolean;
  siteRestOf(agent: Agent): RestNow | undefined;
}

export type Planned = Pick<ScheduledItem, 'type' | 'scheduledAt' | '_askedAt'>;

export function blockReasonAt(
  { isSignedOut, isPaused, siteRestOf }: BlockReasonServices,
  agent: Agent,
  item: Planned,
): string | undefined {
  if (isSignedOut()) return SIGNED_OUT;
  if (isPaused()) return PAUSED;
  if (isHeldByPause(agent, item)) return PAUSED_SINCE;
  const rest = siteRestOf(agent);
  return rest && rest.until > item.scheduledAt ? rest.sentence : undefined;
}

// Predicts what will prevent an approved text from being published at its planned time, so that the user
// learns it now and not when it is too late.

import {
  type Agent,
  type DraftType,
  isHeldByPause,
  type ScheduledItem,
  todayKey,
} from '../../shared/shared.ts';
import type { DailyCap } from '../contract/agent-services.ts';
import { limitReached, PAUSED, PAUSED_SINCE, SIGNED_OUT } from './gate.ts';
import type { RestNow } from './rest.ts';

export interface BlockReasonServices {
  isSignedOut(): boolean;
  isPaused(): boolean;
  siteRestOf(agent: Agent): RestNow | undefined;
  dailyCapFor(agent: Agent, item: { type: DraftType }): DailyCap | undefined;
}

export type Planned = Pick<ScheduledItem, 'type' | 'scheduledAt' | '_askedAt'>;

export function blockReasonAt(
  { isSignedOut, isPaused, siteRestOf, dailyCapFor }: BlockReasonServices,
  agent: Agent,
  item: Planned,
): string | undefined {
  if (isSignedOut()) return SIGNED_OUT;
  if (isPaused()) return PAUSED;
  if (isHeldByPause(agent, item)) return PAUSED_SINCE;
  const { type, scheduledAt } = item;
  const rest = siteRestOf(agent);
  if (rest && rest.until > scheduledAt) return rest.sentence;
  const isToday = todayKey(Math.max(scheduledAt, Date.now())) === todayKey();
  const cap = isToday ? dailyCapFor(agent, { type }) : undefined;
  return cap?.reached ? `${limitReached(cap)} It goes out after the reset.` : undefined;
}

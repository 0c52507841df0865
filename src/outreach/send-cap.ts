// How many messages an agent may send in a day.

import type { Agent } from '../shared/shared.ts';

/** For every account, whatever its user wishes. */
export const DM_SEND_DAILY_CAP = 25;

export function dmSendCapFor({ dailyProspectGoal }: Pick<Agent, 'dailyProspectGoal'>): number {
  const wish = Number(dailyProspectGoal);
  return wish > 0 ? Math.min(wish, DM_SEND_DAILY_CAP) : DM_SEND_DAILY_CAP;
}

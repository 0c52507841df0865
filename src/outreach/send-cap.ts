// How many messages an agent may send in a day.

import { type Agent, MAX_MESSAGES_A_DAY } from '../shared/shared.ts';

export function dmSendCapFor({ dailyProspectGoal }: Pick<Agent, 'dailyProspectGoal'>): number {
  const wish = Number(dailyProspectGoal);
  return wish > 0 ? Math.min(wish, MAX_MESSAGES_A_DAY) : MAX_MESSAGES_A_DAY;
}

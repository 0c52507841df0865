// How many messages an agent may send in a day.

import { type Agent, MOST_MESSAGES_A_DAY } from '../shared/shared.ts';

export function dmSendCapFor({ dailyProspectGoal }: Pick<Agent, 'dailyProspectGoal'>): number {
  const wish = Number(dailyProspectGoal);
  return wish > 0 ? Math.min(wish, MOST_MESSAGES_A_DAY) : MOST_MESSAGES_A_DAY;
}

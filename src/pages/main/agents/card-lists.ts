// The lists of what other parts of the page add to the agents' cards. A card draws them without knowing where
// they come from; `main/on-cards.ts` fills them.

import type { Iso, LiveAgent } from '../../../shared/shared.ts';
import type { MenuItem } from '../../kit/kit.ts';

/** Returns undefined when there is nothing to show for the agent. */
export type ForAgent<T = unknown> = (agent: LiveAgent) => T | undefined;

export interface CardLists {
  /** Shown next to the name. */
  badges: ForAgent[];
  /** Shown in the upper right corner, before the menu. The most useful next action is last. */
  buttons: ForAgent[];
  menu: ForAgent<MenuItem>[];
  /**
   * What agents did today, if their own state does not contain it. The first result that is not undefined is
   * used.
   */
  counts: ForAgent<DayCount>[];
  /** Shown below the card. Each must be a `banner`. */
  banners: ForAgent[];
}

export interface DayCount {
  count: number;
  limit: number;
  /** What is counted, such as "DMs sent". */
  label: string;
  /** The time of the last one. */
  lastAt?: Iso | null;
  /** A line about the limit, below the usage bar. */
  note?: unknown;
}

const lists: CardLists = { badges: [], buttons: [], menu: [], counts: [], banners: [] };

/** Called once, before the page is drawn. */
export function setOnCards(all: CardLists): void {
  Object.assign(lists, all);
}

export const badges = (agent: LiveAgent) => shown(lists.badges, agent);
export const buttons = (agent: LiveAgent) => shown(lists.buttons, agent);
export const menuItems = (agent: LiveAgent) => shown(lists.menu, agent);
export const dayCount = (agent: LiveAgent) => shown(lists.counts, agent).at(0);
export const banners = (agent: LiveAgent) => shown(lists.banners, agent);

function shown<T>(list: ForAgent<T>[], agent: LiveAgent) {
  return list.map((entry) => entry(agent)).filter((one) => one !== undefined);
}

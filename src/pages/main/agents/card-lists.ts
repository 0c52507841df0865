// What subjects show on the cards of agents. A card draws these lists and knows no subject by name;
// `main/on-cards.ts` fills them.

import type { Iso, LiveAgent } from '../../../shared/shared.ts';
import type { MenuItem } from '../../kit/kit.ts';

/** Undefined for an agent that it does not concern. */
export type ForAgent<T = unknown> = (agent: LiveAgent) => T | undefined;

export interface CardLists {
  /** Beside the name. */
  badges: ForAgent[];
  /** In the upper right corner, before the menu; what the user does next with the agent stands last. */
  buttons: ForAgent[];
  menu: ForAgent<MenuItem>[];
  /** What agents did today whose own records do not tell. The first answer counts. */
  counts: ForAgent<DayCount>[];
  /** Under the card, each a `banner`. */
  banners: ForAgent[];
}

export interface DayCount {
  count: number;
  limit: number;
  /** What is counted: "DMs sent". */
  label: string;
  /** When the last one was. */
  lastAt?: Iso | null;
  /** A line about the limit, under the usage bar. */
  note?: unknown;
}

const lists: CardLists = { badges: [], buttons: [], menu: [], counts: [], banners: [] };

/** Once, before the page is drawn. */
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

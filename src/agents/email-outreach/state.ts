// Where the agent's searches go on, and what it did today.

import { type EmailOutreachState, type EmailSourceCursors, todayKey } from '../../shared/shared.ts';
import { stateFile } from '../common/common.ts';
import type { ProspectingKind } from '../prospecting/prospecting.ts';
import { nameIn } from './email-people.ts';

export type State = Required<EmailOutreachState>;

const BEGINNING: EmailSourceCursors = { gl: 0, ph: 0, hn: 0, gh: 0 };

const file = stateFile<State>(asOfToday);
export const { loadState, saveState, changeState } = file;

export const kind: ProspectingKind<State, 'email-outreach'> = {
  ...file,
  platform: 'email-outreach',
  nameOf: nameIn,
};

function asOfToday(stored: Partial<State>): State {
  const date = todayKey();
  const today: Partial<State> = stored.date === date ? stored : {};
  return {
    date,
    lastActionAt: today.lastActionAt ?? null,
    log: today.log ?? [],

    sourceOffset: stored.sourceOffset ?? 0,
    campaignOffset: stored.campaignOffset ?? 0,
    perSourceOffsets: { ...BEGINNING, ...stored.perSourceOffsets },
    campaignCursors: stored.campaignCursors ?? {},
  };
}

/** Where a campaign's searches go on: at first, where the agent's were before campaigns had their own. */
export function campaignCursors(state: State, campaignId: string): EmailSourceCursors {
  state.campaignCursors[campaignId] ??= { ...state.perSourceOffsets };
  return state.campaignCursors[campaignId];
}

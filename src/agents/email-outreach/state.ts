// The positions of the agent's searches, and what it did today.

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
  hasOwnTexts: true,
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

/**
 * The positions of a campaign's searches. New campaigns start from the agent's own, from before campaigns had
 * theirs.
 */
export function campaignCursors(state: State, campaignId: string): EmailSourceCursors {
  state.campaignCursors[campaignId] ??= { ...state.perSourceOffsets };
  return state.campaignCursors[campaignId];
}

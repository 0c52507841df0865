// Campaigns that work through a list of the user's own. Another subject brings what they need: how a list comes in,
// and how far the work on it has come.

import type { CampaignOverview } from '../../../shared/shared.ts';

export interface ListWork {
  /** The user chooses a file, which begins a campaign of its own. */
  importList(): void;
  /** Below the people of a campaign. */
  progress(campaign: CampaignOverview): unknown;
}

let work: ListWork | undefined;

export function setListWork(brought: ListWork): void {
  work = brought;
}

/** Undefined: lists cannot be imported here. */
export function listWork(): ListWork | undefined {
  return work;
}

// Campaigns that work through a list of people. `lists/` provides what they need: the import of a list, and
// the progress of the work on it.

import type { CampaignOverview } from '../../../shared/shared.ts';

export interface ListWork {
  /** Lets the user choose a file, which becomes a new campaign. */
  importList(): void;
  /** Shown below the people of a campaign. */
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

// For campaigns with a list of people. `lists/` provides the import of a list and the progress of the work on
// it.

import type { CampaignOverview } from '../../../shared/shared.ts';

export interface ListWork {
  /** Lets the user choose a file, and creates a campaign from it. */
  importList(): void;
  /** Shown below the campaign's people. */
  progress(campaign: CampaignOverview): unknown;
}

let work: ListWork | undefined;

export function setListWork(brought: ListWork): void {
  work = brought;
}

/** While undefined, lists cannot be imported. */
export function listWork(): ListWork | undefined {
  return work;
}

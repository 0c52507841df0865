// Describes the status of a list's rows, and what the user can do about each.

import type { ListRowStatus } from '../../../shared/shared.ts';

const LIST_ROW_STATUS_LABELS: Record<ListRowStatus, string> = {
  pending: 'Queued',
  processing: 'Researching…',
  drafted: 'Drafted',
  no_email: 'No email found',
  low_score: 'Low fit',
  no_domain: 'No website',
  duplicate: 'Duplicate',
  suppressed: 'Suppressed',
  already_emailed: 'Already emailed',
  failed: 'Failed',
  skipped: 'Skipped',
};

/** A status from a later version is shown by its key. */
export const labelOf = (status: ListRowStatus): string => LIST_ROW_STATUS_LABELS[status] ?? status;

const TONES: Partial<Record<ListRowStatus, string>> = {
  processing: 'accent',
  drafted: 'good',
  no_email: 'waiting',
  low_score: 'waiting',
  no_domain: 'waiting',
  failed: 'bad',
};

export const toneOf = (status: ListRowStatus): string => TONES[status] ?? '';

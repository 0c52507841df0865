import type { ListFunnel, ListRowStatus } from './requests/requests.ts';

/** Rows of a list that got no draft, and which the user can mend. */
export const LIST_ISSUE_STATUSES = [
  'no_email',
  'low_score',
  'no_domain',
  'failed',
] as const satisfies ListRowStatus[];

export const listIssues = ({ byStatus }: Pick<ListFunnel, 'byStatus'>): number =>
  LIST_ISSUE_STATUSES.reduce((sum, status) => sum + (byStatus[status] ?? 0), 0);

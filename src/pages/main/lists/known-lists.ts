// The data about lists, and which rows the user has opened. Updated whenever a row is finished.

import {
  type AnswerOf,
  answerTo,
  type EmailListProgress,
  type ListRow,
  type ListRowStatus,
  type ListStatus,
} from '../../../shared/shared.ts';
import { isList } from '../campaigns/campaigns.ts';
import { emailBook, onEmailsChange, selectedEmailCampaign } from '../emails/emails.ts';
import { state } from '../state.ts';

/** The rows of a list that are shown below its card. */
export interface Drawer {
  statuses: readonly ListRowStatus[];
  rows?: ListRow[];
  /** How many pages of 500 rows are shown. Default: 1. */
  pages?: number;
  hasMore?: boolean;
  hasFailed?: boolean;
}

export const lists = {
  /** Undefined until the lists were loaded. */
  emailLists: undefined as ListStatus[] | undefined,
  hasFailed: false,
  /** The open rows of each campaign. */
  drawers: new Map<string, Drawer>(),
  /** For each campaign, the person whom the agent is researching. */
  live: new Map<string, string>(),
  /** For each campaign, why the work on its list has stopped early. */
  failures: new Map<string, string>(),
  /** Addresses and web sites as currently typed, for each row. */
  typed: new Map<string, string>(),
};

type Listener = () => void;
const listeners: Listener[] = [];

export function onListsChange(listener: Listener): void {
  listeners.push(listener);
}

export function listsChanged(): void {
  for (const listener of listeners) listener();
}

let reads = 0;

/**
 * If several requests are running, only the result of the last one is used. If it fails, the known lists
 * stay.
 */
export async function refreshEmailLists(): Promise<void> {
  const { agentId } = emailBook;
  if (!agentId) return;
  const read = ++reads;
  const answer = await answerTo(tarvo.emailListStatus({ agentId }));
  if (read !== reads) return;
  lists.hasFailed = !answer.ok;
  if (answer.ok) lists.emailLists = answer.lists;
  listsChanged();
  await Promise.all([...lists.drawers.keys()].map(loadEmailListIssues));
}

export async function loadEmailListIssues(campaignId: string): Promise<void> {
  const drawer = lists.drawers.get(campaignId);
  if (!drawer) return;
  const statuses = [...drawer.statuses];
  const rows: ListRow[] = [];
  let cursor: number | null = 0;
  for (let left = drawer.pages ?? 1; left > 0 && cursor !== null; left--) {
    const answer: AnswerOf<'email-list-rows'> = await answerTo(
      tarvo.emailListRows({ campaignId, statuses, cursor }),
    );
    if (lists.drawers.get(campaignId) !== drawer) return;
    drawer.hasFailed = !answer.ok;
    if (!answer.ok) return listsChanged();
    rows.push(...answer.rows);
    cursor = answer.nextCursor;
  }
  Object.assign(drawer, { rows, hasMore: cursor !== null });
  listsChanged();
}

const isWorking = ({ draining, byStatus }: ListStatus) => draining || Boolean(byStatus.processing);

/** Lists are also loaded regularly, since a worker that has crashed sends no event. */
const POLL_MS = 20_000;

export function startListBook(): void {
  onEmailsChange((id) => {
    const campaign = selectedEmailCampaign();
    if (id === null && campaign && isList(campaign)) refreshSoon();
  });
  tarvo.onEmailListProgress((progress) => {
    const { campaignId, phase, error } = progress;
    if (phase === 'error' && error) lists.failures.set(campaignId, error);
    else lists.failures.delete(campaignId);
    // For a row that has to wait, `error` contains the reason.
    const now = phase === 'row-start' ? researching(progress) : phase === 'row-done' ? error : undefined;
    if (now) lists.live.set(campaignId, now);
    else lists.live.delete(campaignId);
    if (phase === 'row-start') listsChanged();
    else refreshSoon();
  });
  setInterval(() => {
    if (state.tab === 'outreach' && lists.emailLists?.some(isWorking)) refreshEmailLists();
  }, POLL_MS);
}

const researching = ({ label, done, total }: EmailListProgress) =>
  label && `Researching ${label}… (${done}/${total})`;

const AFTER_BURST = 100;
let waiting: ReturnType<typeof setTimeout> | undefined;

function refreshSoon(): void {
  clearTimeout(waiting);
  waiting = setTimeout(refreshEmailLists, AFTER_BURST);
}

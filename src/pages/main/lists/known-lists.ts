// What the page knows of the lists, and which rows the user has open. Read again whenever a row is done.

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
  /** How many pages of 500 rows the user wants to see; 1 when absent. */
  pages?: number;
  hasMore?: boolean;
  hasFailed?: boolean;
}

export const lists = {
  /** Undefined before the first answer. */
  emailLists: undefined as ListStatus[] | undefined,
  hasFailed: false,
  /** Open rows, by campaign. */
  drawers: new Map<string, Drawer>(),
  /** The person whom the agent is researching, by campaign. */
  live: new Map<string, string>(),
  /** Why the work on a list has stopped early, by campaign. */
  failures: new Map<string, string>(),
  /** Addresses and websites as they are typed, by row. */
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

/** Of several requests at once, only the last answer counts. If it fails, the page keeps what it knows. */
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

/** Lists are also read regularly, since a worker that died sends no event. */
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
    // A row that has to wait comes with the reason.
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

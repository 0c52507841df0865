// People who were imported from a file or sent by another program, to be written to individually.

import type { EmailSequenceStep, EmailTemplate } from '../records/records.ts';
import type { CampaignStatus, ColumnMapping, ListType, ResearchSchedule } from './email-campaigns.ts';
import { record } from './needs.ts';
import { answers } from './request.ts';

export type ListRowStatus =
  | 'pending'
  | 'processing'
  | 'drafted'
  | 'no_email'
  | 'low_score'
  | 'no_domain'
  | 'duplicate'
  | 'suppressed'
  | 'already_emailed'
  | 'failed'
  | 'skipped';

export interface ListRow {
  id: string;
  rowIndex: number;
  company: string | null;
  domain: string | null;
  contactName: string | null;
  contactEmail: string | null;
  title: string | null;
  linkedinUrl: string | null;
  source: string | null;
  externalId: string | null;
  identityKey: string | null;
  signals: string | null;
  status: ListRowStatus;
  failReason: string | null;
  foundName: string | null;
  foundEmail: string | null;
  icpScore: number | null;
  prospectId: string | null;
  messageId: string | null;
  attempts: number;
  processedAt: string | null;
}

export interface ListFunnel {
  total: number;
  byStatus: Partial<Record<ListRowStatus, number>>;
}

export interface ListOverview extends ListFunnel {
  campaignId: string;
  name: string;
  status: CampaignStatus;
  listType: ListType | null;
  fileName: string | null;
  importedAt: string | null;
  goal: string | null;
  personalize: boolean;
  contextFiles: string[];
}

export interface ListStatus extends ListOverview {
  /** The list is being processed now, in addition to the agent's runs. */
  draining: boolean;
  paused: boolean;
}

/** The campaign that is created by an import. */
export interface ImportedCampaign {
  name?: string;
  listContext?: string;
  contextBrief?: string;
  contextFiles?: string[];
  personalize?: boolean;
  steps?: EmailSequenceStep[];
  templateJson?: EmailTemplate | null;
  emailAccountId?: string | null;
  recipientTimezone?: boolean;
  sendWindowStart?: string;
  sendWindowEnd?: string;
  startDate?: string | null;
}

/** A list that another program sent, with its results for that program. */
export interface PushedList {
  campaignId: string;
  received: number;
  acceptedCount: number;
  excludedCount: number;
  accepted: {
    rowIndex: number;
    name: string | null;
    email: string | null;
    company: string | null;
    domain: string | null;
    linkedinUrl: string | null;
    source: string | null;
    externalId: string | null;
    status: 'pending';
  }[];
  excluded: {
    rowIndex: number;
    name: string | null;
    email: string | null;
    source: string | null;
    externalId: string | null;
    status: ListRowStatus;
    reason: string;
  }[];
  processing: { active: boolean; dailyProspectQuota: number; researchSchedule: ResearchSchedule };
}

export interface CsvError {
  /** Line where the record begins, counted from 1; 0 for the whole file. */
  line: number;
  msg: string;
}

type OneCampaign = { agentId: string; campaignId: string };

export const listRequests = {
  /**
   * Lets the user choose the file, and remembers its content for the import. The agent's model is asked about
   * columns that are not known by their names.
   */
  'email-csv-parse': answers<
    { agentId?: string } | undefined,
    {
      filePath: string;
      fileName: string;
      headers: string[];
      rowCount: number;
      sampleRows: string[][];
      suggestedMapping: ColumnMapping;
      listTypeGuess: ListType;
      errors: CsvError[];
      /** Why the model could not be asked. Then it is asked before the list is worked through. */
      unasked?: string;
      /** Columns that the model could not tell: only the user knows whether they say who wants no e-mails. */
      unclear?: number[];
    },
    { cancelled: true; errors: CsvError[] }
  >().as('emailCsvParse'),
  'email-context-parse': answers<
    { agentId: string; goalText?: string; existingBrief?: string },
    { brief: string; files: { fileName: string; chars: number; truncated: boolean }[] },
    { cancelled: true }
  >().as('emailContextParse'),
  /** A row can have several problems. `importable` counts the rows that have none. */
  'email-csv-validate': answers<
    { filePath: string; mapping: ColumnMapping; listType: ListType },
    {
      total: number;
      importable: number;
      missingDomain: number;
      missingName: number;
      invalidEmail: number;
      duplicatesInFile: number;
      /** The file says not to e-mail them. */
      refused: number;
      /** The columns that say so. */
      refusedIn: string[];
      alreadyEmailed: number;
      suppressed: number;
    }
  >().as('emailCsvValidate'),
  'email-csv-import': answers<
    {
      agentId: string;
      filePath: string;
      mapping: ColumnMapping;
      listType: ListType;
      campaign: ImportedCampaign;
    },
    { campaignId: string; imported: number; flagged: number }
  >().as('emailCsvImport'),

  'email-list-status': answers<{ agentId: string }, { lists: ListStatus[] }, { lists: [] }>().as(
    'emailListStatus',
  ),
  /** Answers at once. The event `email-list-progress` reports the progress. */
  'email-list-process': answers<OneCampaign>().as('emailListProcess'),
  'email-list-pause': answers<{ campaignId: string }>().as('emailListPause'),
  'email-list-delete': answers<OneCampaign>().as('emailListDelete'),
  /** Returns up to 500 rows. The next ones begin at `nextCursor`. */
  'email-list-rows': answers<
    { campaignId: string; statuses?: ListRowStatus[]; cursor?: number },
    { rows: ListRow[]; nextCursor: number | null },
    { rows: ListRow[] }
  >().as('emailListRows'),
  'email-list-row-retry': answers<{
    agentId: string;
    rowId: string;
    manualEmail?: string;
    manualDomain?: string;
    forceDraft?: boolean;
  }>().as('emailListRowRetry'),
  'email-list-row-skip': answers<{ agentId: string; rowId: string }>().as('emailListRowSkip'),

  /** The payload arrives exactly as the other program sent it. */
  'email-mcp-push-list': answers<
    { businessProfileId: string; people: unknown; campaignId?: string; campaign?: Record<string, unknown> },
    PushedList
  >()
    .needs(record())
    .internal(),
  'email-mcp-list-lists': answers<
    { businessProfileId: string },
    { lists: ListOverview[] },
    { lists: ListOverview[] }
  >()
    .needs(record())
    .internal(),
  'email-mcp-get-list': answers<
    { campaignId: string; cursor?: number | string; limit?: number | string; statuses?: string[] },
    {
      campaignId: string;
      status: CampaignStatus;
      funnel: ListFunnel;
      rows: ListRow[];
      nextCursor: number | null;
    },
    { rows: ListRow[] }
  >()
    .needs(record())
    .internal(),
};

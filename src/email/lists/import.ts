// Imports a file as a campaign: the file is read, its columns are assigned, and its rows are stored. Between
// these steps the rows are kept here, so that the window need not handle thousands of them.

import { basename } from 'node:path';
import type { BuildAgentContext } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import {
  type Agent,
  type AnswerOf,
  agentContextSnapshot,
  answerTo,
  type Handlers,
  type ImportedCampaign,
  MINUTE,
  messageOf,
  type PayloadOf,
  SEND_WINDOW,
} from '../../shared/shared.ts';
import { findAgent, type Host, isoTime } from '../../store/store.ts';
import { objectionToMailbox } from '../campaigns/saving.ts';
import { MAX_STEPS, readSteps } from '../campaigns/sequence.ts';
import { readCampaignSettings } from '../campaigns/settings-reader.ts';
import type { EmailStore, NewCampaign } from '../store/store.ts';
import { askAboutColumns, type Rows, unknownColumns } from './column-question.ts';
import { guessListType, suggestMapping } from './csv-map.ts';
import { countProblems, type ListFile, rowsToImport } from './import-rows.ts';
import { readInWorker } from './reading.ts';

export interface ImportServices {
  db: EmailStore;
  /** The paths of the chosen files; none when the user cancelled. */
  pickFiles(options: { extensions: string[]; multiple?: boolean }): Promise<string[]>;
  chat: LlmChat;
  buildAgentContext: BuildAgentContext;
  defaultSendingAccountId(agent: Agent): string | null;
}

interface HeldImport extends ListFile {
  fileName: string;
  at: number;
  /** Why the model could not be asked what some columns hold. */
  unasked?: string;
}

const KEPT_MS = 30 * MINUTE;
const SAMPLE_ROWS = 10;
const SHOWN_ERRORS = 3;
/** The user waits for it. A slower model is asked again before the list is worked through. */
const LONGEST_QUESTION_MS = MINUTE;
const EXPIRED = { ok: false, error: 'File expired — please pick it again' } as const;

export function importRequests(host: Host, services: ImportServices): Handlers {
  const { db, pickFiles, chat, buildAgentContext, defaultSendingAccountId } = services;
  /** The files that were read, by their path. */
  const csvImports = new Map<string, HeldImport>();

  async function parse(payload: PayloadOf<'email-csv-parse'>): Promise<AnswerOf<'email-csv-parse'>> {
    // Workbooks can be chosen too, so that the user is told how to convert them.
    const [filePath] = await pickFiles({ extensions: ['csv', 'tsv', 'txt', 'xlsx', 'xls', 'ods'] });
    if (!filePath) return { ok: false, cancelled: true, errors: [] };
    host.trackEvent('outreach_list_import_started');
    const { headers, rows, errors } = await readInWorker('readList', filePath);
    if (rows.length === 0) return { ok: false, error: errors[0]?.msg ?? 'No data rows found', errors };

    const at = Date.now();
    for (const [path, held] of csvImports) if (at - held.at > KEPT_MS) csvImports.delete(path);
    const fileName = basename(filePath);
    const sampleRows = rows.slice(0, SAMPLE_ROWS);
    const telling = tellingRows({ headers, rows });
    const unknown = unknownColumns({ headers, rows }, suggestMapping(headers, telling));
    const answer: Pick<HeldImport, 'told' | 'unasked'> =
      unknown.length > 0 ? await askModel({ headers, rows }, unknown, payload?.agentId) : {};
    const { told, unasked } = answer;
    // The user is asked what the model could not tell, and the columns that they choose hold then.
    csvImports.set(filePath, {
      fileName,
      headers,
      rows,
      at,
      told: told && { ...told, unclear: [] },
      unasked,
    });
    const suggestedMapping = suggestMapping(headers, telling, told);
    return {
      ok: true,
      filePath,
      fileName,
      headers,
      rowCount: rows.length,
      sampleRows,
      suggestedMapping,
      listTypeGuess: guessListType(suggestedMapping, sampleRows),
      // Keeps the last error, which may say that the file was too long and was cut.
      errors:
        errors.length > SHOWN_ERRORS
          ? [...errors.slice(0, SHOWN_ERRORS - 1), errors[errors.length - 1]]
          : errors,
      ...(unasked && { unasked }),
      ...(told?.unclear.length && { unclear: [...told.unclear] }),
    };
  }

  async function askModel(
    file: Rows,
    columns: number[],
    agentId = '',
  ): Promise<Pick<HeldImport, 'told' | 'unasked'>> {
    const { promise: late, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(() => reject(new Error('it takes too long')), LONGEST_QUESTION_MS);
    try {
      const agent = findAgent(host.store, agentId);
      if (!agent) throw new Error('Agent not found');
      const { config } = buildAgentContext(agent, { force: true });
      return { told: await Promise.race([askAboutColumns(file, columns, { chat, config }), late]) };
    } catch (error) {
      return { unasked: messageOf(error) };
    } finally {
      clearTimeout(timer);
    }
  }

  async function validate(payload: PayloadOf<'email-csv-validate'>): Promise<AnswerOf<'email-csv-validate'>> {
    const held = csvImports.get(payload.filePath);
    return held ? { ok: true, ...(await countProblems(held, payload, db)) } : EXPIRED;
  }

  async function takeOver(payload: PayloadOf<'email-csv-import'>): Promise<AnswerOf<'email-csv-import'>> {
    const { agentId, filePath, listType, campaign } = payload;
    const held = csvImports.get(filePath);
    if (!held) return EXPIRED;
    const agent = findAgent(host.store, agentId);
    if (agent?.platform !== 'email-outreach') return { ok: false, error: 'Agent not found' };
    const error = objectionToMailbox(campaign.emailAccountId, db);
    if (error) return { ok: false, error };

    // Removed at once, so that a second request cannot import the same file again.
    csvImports.delete(filePath);
    try {
      const rows = await rowsToImport(held, payload);
      const described = describe(agent, held, payload);
      const campaignId = await db.createList(described, rows);
      const flagged = rows.filter(({ status }) => status).length;
      const about = {
        agent_id: agentId,
        campaign_id: campaignId,
        sequence_length: described.settings.sequenceLength,
      };
      host.trackEvent('outreach_campaign_created', { ...about, source_mode: 'csv' });
      host.trackEvent('outreach_list_imported', {
        ...about,
        row_count_bucket: bucketOf(rows.length),
        list_type: listType,
        flagged_count: flagged,
      });
      host.emit('outreach-email-updated', { agentId });
      return { ok: true, campaignId, imported: rows.length, flagged };
    } catch (error) {
      csvImports.set(filePath, held);
      throw error;
    }
  }

  /** Fields that the user left empty are taken from their business profile. */
  function describe(
    agent: Agent,
    { fileName, headers, rows, unasked }: HeldImport,
    { listType, mapping, campaign }: PayloadOf<'email-csv-import'>,
  ) {
    const steps = readSteps(campaign.steps?.length ? campaign.steps : (agent.emailSequence ?? []));
    const { emailAccountId, recipientTimezone, sendWindowStart, sendWindowEnd, startDate } = campaign;
    const listContext = textOf(campaign.listContext);
    return {
      agentId: agent.id,
      name: textOf(campaign.name) ?? fileName.replace(/\.\w+$/, ''),
      goal: listContext ?? agent.messageGoal ?? null,
      source: 'csv',
      templateJson: campaign.templateJson,
      steps,
      contextSnapshot: agentContextSnapshot(agent),
      settings: {
        sourceMode: 'csv',
        recipientTimezone: true,
        ...SEND_WINDOW,
        startDate: null,
        ...readCampaignSettings({ recipientTimezone, sendWindowStart, sendWindowEnd, startDate }),
        listType,
        emailAccountId: emailAccountId || defaultSendingAccountId(agent),
        sequenceLength: steps.length || MAX_STEPS,
      },
      listMeta: {
        fileName,
        listType,
        columnMap: mapping,
        importedAt: isoTime(),
        rowCount: rows.length,
        listContext,
        contextBrief: textOf(campaign.contextBrief),
        personalize: campaign.personalize !== false,
        contextFiles: campaign.contextFiles ?? [],
        ...(unasked && { unreadHeaders: headers }),
      },
    } satisfies NewCampaign;
  }

  return {
    'email-csv-parse': (payload) => answerTo(parse(payload)),
    'email-csv-validate': (payload) => answerTo(validate(payload)),
    'email-csv-import': (payload) => answerTo(takeOver(payload)),
  };
}

/** The first rows, and one with the first cells of the columns that are empty there. */
function tellingRows({ headers, rows }: Rows): string[][] {
  const first = rows.slice(0, SAMPLE_ROWS);
  const others = headers.map((_, column) =>
    first.some((row) => row[column]) ? '' : (rows.find((row) => row[column])?.[column] ?? ''),
  );
  return others.some(Boolean) ? [...first, others] : first;
}

const textOf = (text: ImportedCampaign['name'] | null) => text?.trim() || null;

const bucketOf = (rows: number) =>
  rows <= 25 ? '1-25' : rows <= 100 ? '26-100' : rows <= 500 ? '101-500' : '500+';

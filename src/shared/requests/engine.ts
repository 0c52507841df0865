// Running agents, their state, the window's pages, default AI settings and analytics.

import type {
  ActivityAction,
  AgentState,
  DefaultAiSettings,
  LiveAgent,
  RunMode,
} from '../records/records.ts';
import { answers, answersBare } from './request.ts';
import type { ScheduleCatalog } from './schedules.ts';

export type RunNowPayload = string | { agentId: string; waitUntilComplete?: boolean };

/** A caller that waits gets `ok` at the end of the run and nothing else. */
export type RunAccepted =
  { status: 'accepted'; queued: true; agentId: string; mode: RunMode } | { status?: undefined };

export interface RunRefused {
  status: 'blocked' | 'already_running' | 'already_queued';
  /** The agent may be asked again later. */
  deferred: true;
  /** `agent_not_found`, `setup_incomplete`, `unsupported_platform`, or why the queue refuses. */
  reason: string;
}

export type AnalyticsRange = '6h' | '12h' | '24h' | '7d' | '30d' | 'all';
export type ExportDataset = 'actions' | 'runs' | 'logs';

export type ActivityCount =
  | 'unique_people'
  | 'public_people'
  | 'direct_people'
  | 'public_actions'
  | 'comments'
  | 'replies'
  | 'dms'
  | 'emails'
  | 'content';

export interface ActivitySummary {
  totals: Record<ActivityCount, number>;
  /** Against the window of the same length before; empty for all time. */
  deltas: Partial<Record<ActivityCount, number>>;
  hasPriorData: boolean;
  series: { bucket: string; method: string; people: number; actions: number }[];
  byChannel: { channel: string; people: number; actions: number }[];
}

export interface AnalyticsFilter {
  range?: AnalyticsRange;
  channel?: string | null;
  agentId?: string | null;
}

export interface ExportDatasetInfo {
  label: string;
  /** Key and header text of each column, in order. */
  columns: [key: string, header: string][];
  /** Keys of the columns without texts or people. */
  metadata: string[];
}

export interface ExportOptions {
  datasets: Record<ExportDataset, ExportDatasetInfo>;
  channels: string[];
  agents: { agent_id: string; name: string }[];
}

const NOTHING_COUNTED: ActivitySummary['totals'] = {
  unique_people: 0,
  public_people: 0,
  direct_people: 0,
  public_actions: 0,
  comments: 0,
  replies: 0,
  dms: 0,
  emails: 0,
  content: 0,
};
const NO_COLUMNS: ExportDatasetInfo = { label: '', columns: [], metadata: [] };

export const engineRequests = {
  'run-now': answers<RunNowPayload, RunAccepted, RunRefused>().as('runNow'),
  /** Refused without a text when no browser session was held. */
  'release-user-browser': answers<undefined>().as('releaseUserBrowser'),
  'get-analytics-summary': answersBare<
    { range?: AnalyticsRange },
    { range: AnalyticsRange } & ActivitySummary
  >({
    range: '24h',
    totals: NOTHING_COUNTED,
    deltas: {},
    hasPriorData: false,
    series: [],
    byChannel: [],
  }).as('getAnalyticsSummary'),
  'get-analytics-actions': answersBare<AnalyticsFilter & { limit?: number }, ActivityAction[]>([]).as(
    'getAnalyticsActions',
  ),
  'get-analytics-export-options': answersBare<undefined, ExportOptions>({
    datasets: { actions: NO_COLUMNS, runs: NO_COLUMNS, logs: NO_COLUMNS },
    channels: [],
    agents: [],
  }).as('getAnalyticsExportOptions'),
  'get-analytics-export-count': answersBare<AnalyticsFilter & { dataset: ExportDataset }, { count: number }>({
    count: 0,
  }).as('getAnalyticsExportCount'),
  'export-analytics-csv': answers<
    AnalyticsFilter & { dataset: ExportDataset; preset?: 'full' | 'metadata' | 'custom'; fields?: string[] },
    { path: string; count: number },
    { canceled: true }
  >().as('exportAnalyticsCsv'),
  'get-agents': answersBare<undefined, LiveAgent[]>([]).as('getAgents'),
  'get-agent-state': answersBare<string, AgentState>({ date: '', log: [] }).as('getAgentState'),
  'open-data-dir': answers<undefined>().as('openDataDir'),
  'open-url': answers<string>().as('openUrl'),
  'clear-log-history': answers<undefined>().as('clearLogHistory'),
  'stop-scheduler': answers<string>().as('stopScheduler'),
  /** Of every agent when none is named. */
  'get-automation-catalog': answers<string | undefined, { catalog: ScheduleCatalog }>().as(
    'getAutomationCatalog',
  ),
  'open-dashboard': answers<string | undefined>().as('openDashboard'),
  'open-dashboard-outreach': answers<string>().as('openDashboardOutreach'),
  'open-dashboard-actions': answers<string>().as('openDashboardActions'),
  'open-onboarding': answers<string | undefined>().as('openOnboarding'),
  'add-agent': answers<undefined>().as('addAgent'),
  'mark-intro-seen': answers<undefined>().as('markIntroSeen'),
  'mark-source-asked': answers<string>().as('markSourceAsked'),
  'test-ollama': answers<string, { joke: string }>().as('testOllama'),
  'test-tarvo-ai': answers<undefined, { joke: string }>().as('testTarvoAi'),
  /** Refused without a text when signed out. */
  'get-tarvo-ai-status': answers<undefined, { dailyCap: number; usedToday: number; model: string }>().as(
    'getTarvoAiStatus',
  ),
  'get-default-ai': answersBare<undefined, DefaultAiSettings | null>(null).as('getDefaultAi'),
  /** Replaces the stored settings whole. */
  'set-default-ai': answers<DefaultAiSettings>().as('setDefaultAi'),
  'clear-default-ai': answers<undefined>().as('clearDefaultAi'),
};

// What agents have done: the permanent record of their actions and runs.

import type { Ms } from './basics.ts';
import type { LlmUsage, ThreadNode } from './state.ts';

export type ActivityMethod = 'public' | 'dm' | 'email' | 'content';
export type ActivityStatus = 'posted' | 'sent';

interface ActivityTexts {
  agentId: string;
  agentName: string;
  platform: string;
  channel: string;
  /** The agent's own account. */
  handle: string;
  type: string;
  content: string;
  postUrl: string;
  repliedToUser: string;
  repliedToUrl: string;
  model: string;
  ts: Ms;
  isTrial: boolean;
  status: ActivityStatus;
  method: ActivityMethod;
  /** Display name of the person who was contacted. */
  recipient: string;
  /** The same key for a person, however the name is written. */
  recipientKey: string;
}

/** An action as read from an agent's state. */
export interface ActivityEntry extends ActivityTexts {
  targetText: string;
  targetTitle: string;
  thread?: ActivityThreadNode[];
  usage?: LlmUsage;
}

export type ActivityThreadNode = Pick<ThreadNode, 'role' | 'author' | 'text' | 'title'>;

/** An action as the activity log returns it. Missing texts are empty. */
export interface ActivityAction extends ActivityTexts {
  id: number;
  sourceId: string;
  subject: string;
  runId: string;
  sourceUrl: string;
  destinationUrl: string;
}

/** An action to store. */
export type ActivityInput = Partial<ActivityTexts> & {
  dedupKey?: string;
  sourceId?: string;
  subject?: string;
  targetUrl?: string;
  runId?: string;
};

export type RunOutcome =
  | 'running'
  | 'llm_limited'
  | 'watchdog_killed'
  | 'cancelled'
  | 'rate_limited'
  | 'login_required'
  | 'failed'
  | 'completed'
  | 'no_action';

/** A run as its row in the activity log. */
export interface RunRecord {
  run_id: string;
  agent_id: string;
  agent_name: string | null;
  platform: string | null;
  channel: string | null;
  trigger_type: string | null;
  started_at: Ms;
  ended_at: Ms | null;
  duration_ms: number | null;
  outcome: RunOutcome;
  posts: number;
  public_actions: number;
  direct_actions: number;
  drafts_created: number;
  /** Null when the run ended before it looked for posts. */
  yield_scraped: number | null;
  yield_filtered: number | null;
  error: string | null;
}

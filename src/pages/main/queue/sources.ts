// What the queue shows, and where it comes from.

import type { LiveAgent, Ms } from '../../../shared/shared.ts';
import type { IconName, MenuItem } from '../../kit/kit.ts';

export interface QueueItem {
  /** Unique on the page. */
  key: string;
  agentId: string;
  /** Lower ones stand first; within a rank the newest do. */
  rank: number;
  at: Ms;
  /** The current one shows all that is known. */
  row(isCurrent: boolean): QueueRow;
}

export interface QueueRow {
  agentId: string;
  /** Who is answered or written to. */
  about: string;
  /** Where that was found. */
  place?: string;
  at: Ms;
  /** What is answered, or what else the user should know to decide. */
  context: unknown;
  /** The draft itself. */
  text: string;
  /** At the end of the draft's first line: its kind, its state. */
  mark: unknown;
  /** What the user must know before he decides, such as why it did not go out. */
  notes?: QueueNote[];
  /** Before the buttons. */
  link?: unknown;
  /** The main one is the last that is neither quiet nor has a key of its own. */
  buttons: QueueButton[];
  /** In a menu after the buttons: what is seldom done. */
  more?(): (MenuItem | 'line')[];
  /** What other keys do while the row is current. */
  keys?: Record<string, () => unknown>;
  /** Takes the place of the buttons. */
  panel?: unknown;
  /** Nothing is left to decide. */
  isSettled?: boolean;
}

export interface QueueNote {
  text: unknown;
  /** Absent: by the way. */
  tone?: 'waiting' | 'bad';
  action?: unknown;
}

export interface QueueButton {
  label: string;
  /** Shown in place of the label. */
  icon?: IconName;
  /** Presses it while its row is current. The main button has ⌘ or Ctrl with Enter. */
  key?: string;
  /** Without a border: not what most people do next. */
  quiet?: boolean;
  disabled?: boolean;
  busy?: boolean;
  /**
   * Cannot be taken back: it shows on the current row alone, and as its main button is reached with ⌘ or Ctrl and
   * Enter, but pressed with a second key.
   */
  careful?: boolean;
  run(): unknown;
}

export interface QueueSource {
  /** Who has a tab, in this order. */
  agents(): LiveAgent[];
  /** How many of an agent's items wait for the user. */
  count(agentId: string): number;
  items(agents: LiveAgent[]): QueueItem[];
  /** Reads them again. */
  load(): Promise<unknown>;
  /** They could not be read, so an empty queue says nothing. */
  hasFailed?(): boolean;
  /** Beside the title of the queue. */
  tools?(): unknown;
  /** Above the list, whoever is shown: what the user has sent and what is still here. */
  kept?(): unknown;
  /** After the count, about the agent that is shown. */
  remark?(agentId: string): string | undefined;
  /** Above the list, about the agent that is shown; undefined where there is nothing to say. */
  bar?(agentId: string): unknown;
  /** Shows something else of this agent in place of the list. */
  instead?(agentId: string): OtherView | undefined;
}

export interface OtherView {
  title: string;
  bar: unknown;
  list(): unknown;
  /** Of the items, those that stand in it, drawn by `queueRow`. */
  keys: string[];
}

let sources: QueueSource[] = [];

/** Once, before the page is drawn. */
export function setQueue(all: QueueSource[]): void {
  sources = all;
}

export function queueSources(): readonly QueueSource[] {
  return sources;
}

export function otherView(filter: string): OtherView | undefined {
  if (filter === 'all') return undefined;
  return sources.map((source) => source.instead?.(filter)).find((view) => view !== undefined);
}

/** An agent that has several kinds of items stands where the first of them put it. */
export function queueAgents(): LiveAgent[] {
  const agents = new Map(sources.flatMap((source) => source.agents()).map((agent) => [agent.id, agent]));
  return [...agents.values()];
}

export function openCount(agentId: string): number {
  return sources.reduce((sum, source) => sum + source.count(agentId), 0);
}

export function itemsOf(agents: LiveAgent[]): QueueItem[] {
  const items = sources.flatMap((source) => source.items(agents));
  return items.sort((a, b) => a.rank - b.rank || b.at - a.at);
}

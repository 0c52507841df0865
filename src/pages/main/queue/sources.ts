// What the queue shows, and where it comes from.

import type { LiveAgent, Ms } from '../../../shared/shared.ts';
import type { IconName, MenuItem } from '../../kit/kit.ts';

export interface QueueItem {
  /** Unique on the page. */
  key: string;
  agentId: string;
  /** Items with a lower rank come first; within a rank, the newest. */
  rank: number;
  at: Ms;
  /** The current row shows everything that is known. */
  row(isCurrent: boolean): QueueRow;
}

export interface QueueRow {
  agentId: string;
  /** The person who is answered or written to. */
  about: string;
  /** Where the person or post was found. */
  place?: string;
  at: Ms;
  /** The post that is answered, or what else the user should know to decide. */
  context: unknown;
  /** The draft itself. */
  text: string;
  /** Shown at the end of the draft's first line: its kind or state. */
  mark: unknown;
  /** What the user must know before they decide, such as why a text was not published. */
  notes?: QueueNote[];
  /** Shown before the buttons. */
  link?: unknown;
  /** The main button is the last one that is neither quiet nor has a key of its own. */
  buttons: QueueButton[];
  /** Rare actions, in a menu after the buttons. */
  more?(): (MenuItem | 'line')[];
  /** What other keys do while the row is current. */
  keys?: Record<string, () => unknown>;
  /** Shown in place of the buttons. */
  panel?: unknown;
  /** There is nothing left to decide. */
  isSettled?: boolean;
}

export interface QueueNote {
  text: unknown;
  /** Absent for a remark that is not urgent. */
  tone?: 'waiting' | 'bad';
  action?: unknown;
}

export interface QueueButton {
  label: string;
  /** Shown in place of the label. */
  icon?: IconName;
  /** Presses the button while its row is current. The main button has ⌘ or Ctrl with Enter. */
  key?: string;
  /** Without a border, for what most users do not do next. */
  quiet?: boolean;
  disabled?: boolean;
  busy?: boolean;
  /**
   * Cannot be undone, so it shows on the current row only. As the main button, it gets the focus from ⌘ or
   * Ctrl with Enter, and a second key presses it.
   */
  careful?: boolean;
  run(): unknown;
}

export interface QueueSource {
  /** The agents that have a tab, in this order. */
  agents(): LiveAgent[];
  /** How many of an agent's items wait for the user. */
  count(agentId: string): number;
  items(agents: LiveAgent[]): QueueItem[];
  /** Reads the items again. */
  load(): Promise<unknown>;
  /** True when the items could not be read, so that the queue does not look empty. */
  hasFailed?(): boolean;
  /** Shown beside the title of the queue. */
  tools?(): unknown;
  /**
   * Shown above the list, whichever agent is chosen: texts that the user has sent and that are still here.
   */
  kept?(): unknown;
  /** Shown after the count, about the chosen agent. */
  remark?(agentId: string): string | undefined;
  /** Shown above the list, about the chosen agent; undefined when there is nothing to say. */
  bar?(agentId: string): unknown;
  /** Something else about this agent, shown in place of the list. */
  instead?(agentId: string): OtherView | undefined;
}

export interface OtherView {
  title: string;
  bar: unknown;
  list(): unknown;
  /** Keys of the items that this view shows with `queueRow`. */
  keys: string[];
}

let sources: QueueSource[] = [];

/** Called once, before the page is drawn. */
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

/** The agents of all sources. An agent that is in several has the place that the first one gives it. */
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

// The interface between the queue and the kinds of drafts that it shows.

import type { LiveAgent, Ms } from '../../../shared/shared.ts';
import type { IconName, MenuItem } from '../../kit/kit.ts';

export interface QueueItem {
  /** Unique on the page. */
  key: string;
  agentId: string;
  /** Items with a lower rank come first. Items with the same rank are sorted by date, newest first. */
  rank: number;
  at: Ms;
  /** The current row shows everything; the others only a part. */
  row(isCurrent: boolean): QueueRow;
}

export interface QueueRow {
  agentId: string;
  /** The person to whom the draft is written. */
  about: string;
  /** Where the person or post was found. */
  place?: string;
  at: Ms;
  /** The post that is answered, or other information for the decision. */
  context: unknown;
  /** The draft itself. */
  text: string;
  /** The kind or state of the draft, shown at the end of its first line. */
  mark: unknown;
  /** What the user must know before deciding, such as why a text was not published. */
  notes?: QueueNote[];
  /** Shown before the buttons. */
  link?: unknown;
  /** The main button is the last one that is neither `quiet` nor has a `key`. */
  buttons: QueueButton[];
  /** Rarely used actions, in a menu after the buttons. */
  more?(): (MenuItem | 'line')[];
  /** Other shortcuts while the row is current. */
  keys?: Record<string, () => unknown>;
  /** Shown instead of the buttons. */
  panel?: unknown;
  /** Nothing is left to decide. */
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
  /** Shown instead of the label. */
  icon?: IconName;
  /**
   * The shortcut for this button while its row is current. For the main button it is always Enter with ⌘ or
   * Ctrl.
   */
  key?: string;
  /** Without a border, for actions that most users do not need next. */
  quiet?: boolean;
  disabled?: boolean;
  busy?: boolean;
  /**
   * The action cannot be undone, so the button is only on the current row. If it is the main button, Enter
   * with ⌘ or Ctrl only focuses it, and a second key press clicks it.
   */
  careful?: boolean;
  run(): unknown;
}

export interface QueueSource {
  /** The agents that get a tab, in this order. */
  agents(): LiveAgent[];
  /** How many items of an agent wait for the user. */
  count(agentId: string): number;
  items(agents: LiveAgent[]): QueueItem[];
  /** Loads the items again. */
  load(): Promise<unknown>;
  /** True when the items could not be loaded, so that the queue does not look empty. */
  hasFailed?(): boolean;
  /** Shown next to the queue's title. */
  tools?(): unknown;
  /** Shown above the list for every agent: texts that the user has sent but that are still waiting. */
  kept?(): unknown;
  /** Shown after the count, for the selected agent. */
  remark?(agentId: string): string | undefined;
  /** Shown above the list, for the selected agent; undefined when there is nothing to show. */
  bar?(agentId: string): unknown;
  /** Another view for this agent, shown instead of the list. */
  instead?(agentId: string): OtherView | undefined;
}

export interface OtherView {
  title: string;
  bar: unknown;
  list(): unknown;
  /** The keys of items that this view draws with `queueRow`. */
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

/** The agents of all sources. If several sources contain an agent, the first one determines its position. */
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

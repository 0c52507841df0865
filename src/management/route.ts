// What all files with routes need.

import type { Engine } from '../engine/engine.ts';
import type { RecordFeedback } from '../generation/generation.ts';
import type { Outreach } from '../outreach/outreach.ts';
import type { Agent, AgentState, AnswerOf, OpenChannel, PayloadOf, Unchecked } from '../shared/shared.ts';

export const API_VERSION = 1;

/**
 * Sends a request to a service of the application, as a page would. `shared/requests` defines what each
 * request needs.
 */
export type Invoke = <C extends OpenChannel>(
  channel: C,
  payload: Unchecked<PayloadOf<C>>,
) => Promise<AnswerOf<C>>;

export interface ManagementServices {
  invoke: Invoke;
  /** The state including the log, which pages do not get. */
  loadAgentState(agent: Agent): AgentState;
  recordFeedback: RecordFeedback;
  outreach: Pick<Outreach, 'getMessage'>;
  engine: Pick<Engine, 'runStateOf' | 'blockReasonAt' | 'dailyCapFor' | 'isIdle'>;
}

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** The JSON object that a program has sent. Nothing in it is validated. */
export type Input = Record<string, unknown>;

export interface Asked {
  /** The values of the path's parameters, in order. */
  segments: string[];
  /** For repeated keys, only the last value. */
  query: Partial<Record<string, string>>;
  /** Empty when the body is missing or not an object. */
  body: Input;
}

export type RouteAnswer = object;

export interface Route {
  method: Method;
  path: string;
  pattern: RegExp;
  answer(asked: Asked): RouteAnswer | Promise<RouteAnswer>;
}

/** In a path, `:name` matches any segment, and `:name(a|b)` one of these words. */
export function route(method: Method, path: string, answer: Route['answer']): Route {
  const pattern = path
    .replace(/[.*+?^$[\]{}\\]/g, '\\$&')
    .replace(/:\w+(\([\w|-]+\))?/g, (_, words?: string) => words ?? '([^/]+)');
  return { method, path, pattern: new RegExp(`^${pattern}$`), answer };
}

/** Ends a request with the given status. */
export class RouteError extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.name = 'RouteError';
    this.status = status;
  }
}

/** A number, or a text that contains one; undefined for anything else. */
export function numberIn(value: unknown): number | undefined {
  const read = typeof value === 'string' && value.trim() ? Number(value) : value;
  return typeof read === 'number' && Number.isFinite(read) ? read : undefined;
}

/** A text, or a number as text; empty for anything else. */
export const plainIn = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';

/** These fields are already in the path, but some programs repeat them in the body. */
const IDS = ['agentId', 'itemId', 'messageId'];

/**
 * Throws if the body contains any other fields. Otherwise the program would believe that they had an effect.
 */
export function refuseOthers(body: Input, ...fields: string[]): void {
  const others = Object.keys(body).filter((name) => !fields.includes(name) && !IDS.includes(name));
  if (others.length === 0) return;
  throw new RouteError(400, `Unknown: ${others.join(', ').slice(0, 200)}. Known are ${fields.join(', ')}.`);
}

export const isMissing = (value: unknown): boolean => value === undefined || value === null || value === '';

/**
 * The fields that a program means. Many programs fill in the others with nothing, which would empty them. Only a
 * change that holds nothing else is meant to empty something.
 */
export function meantIn<Change>(change: Change): Change {
  if (typeof change !== 'object' || change === null || Array.isArray(change)) return change;
  const isEmpty = (value: unknown) =>
    Array.isArray(value) ? value.length === 0 : isMissing(typeof value === 'string' ? value.trim() : value);
  const meant = Object.entries(change).filter(([, value]) => !isEmpty(value));
  return meant.length > 0 ? (Object.fromEntries(meant) as Change) : change;
}

export const EMPTY_TEXT = 'An empty text is not saved.';

const YEAR_2001 = Date.UTC(2001, 0);

/** Throws when the time is invalid, since the program certainly did not mean "now". */
export function timeIn(body: Input, name: string): number {
  const at = numberIn(body[name]) ?? NaN;
  if (Number.isNaN(new Date(at).getTime())) throw new RouteError(400, `${name} (epoch ms) required`);
  // Many programs send seconds. Read as milliseconds, such a time would be in 1970, and the text would be
  // published at once.
  if (at < YEAR_2001) throw new RouteError(400, `${name} is in seconds or long ago; pass milliseconds`);
  return at;
}

/** Shortens a long text. The route for editing returns it in full. */
export function trim(value: unknown, longest = 400): string {
  const text = String(value ?? '');
  return text.length > longest ? `${text.slice(0, longest)}…` : text;
}

// What the files of routes have in common.

import type { AnswerOf, OpenChannel, PayloadOf } from '../shared/shared.ts';

/** Asks a service of the application, as a page would. What may be asked says what it needs (`shared/requests`). */
export type Invoke = <C extends OpenChannel>(channel: C, payload: PayloadOf<C>) => Promise<AnswerOf<C>>;

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

/** A JSON object as a program sent it: whoever takes something from it looks at what it is. */
export type Input = Record<string, unknown>;

export interface Asked {
  /** The parts of the path that the route leaves open, in order. */
  segments: string[];
  /** The last value of each key. */
  query: Partial<Record<string, string>>;
  /** Empty when the body is missing, or something else than an object. */
  body: Input;
}

export type RouteAnswer = object;

export interface Route {
  method: Method;
  pattern: RegExp;
  answer(asked: Asked): RouteAnswer | Promise<RouteAnswer>;
}

/** In a path, `:name` stands for one segment, and `:name(a|b)` for one of these words. */
export function route(method: Method, path: string, answer: Route['answer']): Route {
  const pattern = path
    .replace(/[.*+?^$[\]{}\\]/g, '\\$&')
    .replace(/:\w+(\([\w|-]+\))?/g, (_, words?: string) => words ?? '([^/]+)');
  return { method, pattern: new RegExp(`^${pattern}$`), answer };
}

/** Ends a request with its own status. */
export class RouteError extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.name = 'RouteError';
    this.status = status;
  }
}

// How a request is described, once: its channel is the key in the table, its page method,
// payload and answer stand beside it. Handlers, page methods and the management API take
// their types from here.

import type { Need, Needs } from './needs.ts';

/** The answer of a refusal that is expected: a sentence for the user, a code for the caller. */
export type Refusal = { ok: false; error?: string; reason?: string; code?: string };

/** The answer of most requests. `F` is what a refusal carries besides its text and code. */
export type IpcResult<T = unknown, F = unknown> = ({ ok: true } & T) | (Refusal & Partial<F>);

export interface RequestSpec<
  Payload,
  Answer,
  Method extends string | null,
  IsOpen extends boolean = boolean,
> {
  /** Name of the method on `tarvo`; null when only the management API calls the channel. */
  method: Method;
  /** What is answered while no service handles the channel. */
  neutral: unknown;
  needs?: Need | Record<string, Need>;
  /** Never set: carries the types. `isOpen`: programs outside may ask, since it says what it needs. */
  types?: { payload: Payload; answer: Answer; isOpen: IsOpen };
}

interface Naming<Payload, Answer, IsOpen extends boolean> {
  as<const Method extends string>(method: Method): RequestSpec<Payload, Answer, Method, IsOpen>;
  internal(): RequestSpec<Payload, Answer, null, IsOpen>;
}

interface Describing<Payload, Answer>
  extends Naming<Payload, Answer, [Payload] extends [undefined] ? true : false> {
  /** One need for each member of the payload, or one for a payload that is no record. */
  needs(needs: Need<Payload> | Needs<Payload>): Naming<Payload, Answer, true>;
}

function describe<Payload, Answer>(neutral: unknown): Describing<Payload, Answer> {
  const naming = (needs?: RequestSpec<Payload, Answer, null>['needs']) => ({
    as: <const Method extends string>(method: Method) => ({ method, neutral, needs }),
    internal: () => ({ method: null, neutral, needs }),
  });
  return { ...naming(), needs: (needs) => naming(needs as Need) };
}

const NOT_AVAILABLE = { ok: false, error: 'Not available yet.' };

/** A request that answers `{ok: true, …T}` or a refusal, which may carry members of `F` too. */
export function answers<Payload, T = unknown, F = unknown>(): Describing<Payload, IpcResult<T, F>> {
  return describe(NOT_AVAILABLE);
}

/** A request that answers plain data without `ok`; `empty` stands for "nothing there". */
export function answersBare<Payload, Answer>(empty: Answer): Describing<Payload, Answer> {
  return describe(empty);
}

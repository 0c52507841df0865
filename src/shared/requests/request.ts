// How a request is described. Each is described only once: the key in the table is its channel, next to the
// page method, the payload and the answer. Handlers, page methods and the management API derive their types
// from here.

import type { Need, Needs } from './needs.ts';

/**
 * The answer when a request is refused for an expected reason: a sentence for the user, and a code for the
 * caller.
 */
export type Refusal = { ok: false; error?: string; reason?: string; code?: string; isStale?: true };

/** The answer to most requests. `F` lists additional members of a refusal. */
export type IpcResult<T = unknown, F = unknown> = ({ ok: true } & T) | (Refusal & Partial<F>);

export interface RequestSpec<
  Payload,
  Answer,
  Method extends string | null,
  IsOpen extends boolean = boolean,
> {
  /** Name of the method on `tarvo`; null when only the management API uses the channel. */
  method: Method;
  /** The answer while no service has registered for the channel. */
  neutral: unknown;
  needs?: Need | Record<string, Need>;
  /**
   * Never set. Exists only for the types. `isOpen`: other programs may use the request, since its payload is
   * checked.
   */
  types?: { payload: Payload; answer: Answer; isOpen: IsOpen };
}

interface Naming<Payload, Answer, IsOpen extends boolean> {
  as<const Method extends string>(method: Method): RequestSpec<Payload, Answer, Method, IsOpen>;
  /**
   * Like `as`, for a request that this version never sends. It is kept for programs that were written for an
   * earlier version.
   */
  unsentAs<const Method extends string>(method: Method): RequestSpec<Payload, Answer, Method, IsOpen>;
  internal(): RequestSpec<Payload, Answer, null, IsOpen>;
}

interface Describing<Payload, Answer>
  extends Naming<Payload, Answer, [Payload] extends [undefined] ? true : false> {
  /** A check for each member of the payload, or a single check when the payload is not an object. */
  needs(needs: Need<Payload> | Needs<Payload>): Naming<Payload, Answer, true>;
}

function describe<Payload, Answer>(neutral: unknown): Describing<Payload, Answer> {
  const naming = (needs?: RequestSpec<Payload, Answer, null>['needs']) => {
    const as = <const Method extends string>(method: Method) => ({ method, neutral, needs });
    return { as, unsentAs: as, internal: () => ({ method: null, neutral, needs }) };
  };
  return { ...naming(), needs: (needs) => naming(needs as Need) };
}

const NOT_AVAILABLE = { ok: false, error: 'Not available yet.' };

/** A request that answers `{ok: true, …T}` or a refusal, which may have the members of `F` too. */
export function answers<Payload, T = unknown, F = unknown>(): Describing<Payload, IpcResult<T, F>> {
  return describe(NOT_AVAILABLE);
}

/** A request that answers plain data without `ok`. `empty` is the answer when there is nothing. */
export function answersBare<Payload, Answer>(empty: Answer): Describing<Payload, Answer> {
  return describe(empty);
}

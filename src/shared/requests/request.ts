// How a request is described, once: its channel is the key in the table, its page method,
// payload and answer stand beside it. Handlers, page methods and the management API take
// their types from here.

/** The answer of a refusal that is expected: a sentence for the user, a code for the caller. */
export type Refusal = { ok: false; error?: string; reason?: string };

/** The answer of most requests. `F` is what a refusal carries besides its text and code. */
export type IpcResult<T = unknown, F = unknown> = ({ ok: true } & T) | (Refusal & Partial<F>);

export interface RequestSpec<Payload, Answer, Method extends string | null> {
  /** Name of the method on `tarvo`; null when only the management API calls the channel. */
  method: Method;
  /** What is answered while no service handles the channel. */
  neutral: unknown;
  /** Never set: carries the types. */
  types?: { payload: Payload; answer: Answer };
}

interface Naming<Payload, Answer> {
  as<const Method extends string>(method: Method): RequestSpec<Payload, Answer, Method>;
  internal(): RequestSpec<Payload, Answer, null>;
}

function naming<Payload, Answer>(neutral: unknown): Naming<Payload, Answer> {
  return {
    as: (method) => ({ method, neutral }),
    internal: () => ({ method: null, neutral }),
  };
}

const NOT_AVAILABLE = { ok: false, error: 'Not available yet.' };

/** A request that answers `{ok: true, …T}` or a refusal, which may carry members of `F` too. */
export function answers<Payload, T = unknown, F = unknown>(): Naming<Payload, IpcResult<T, F>> {
  return naming(NOT_AVAILABLE);
}

/** A request that answers plain data without `ok`; `empty` stands for "nothing there". */
export function answersBare<Payload, Answer>(empty: Answer): Naming<Payload, Answer> {
  return naming(empty);
}

import type { IpcResult } from './requests/request.ts';
import type { Caller } from './requests/requests.ts';

/** Something has changed since the user saw it, so their request may no longer be what they want. */
export class StaleError extends Error {}

/** Turns an error of the handler into a refusal with its message, plus the members of `more`. */
export function orRefusal<Payload, Answer, More = unknown>(
  handler: (payload: Payload, caller: Caller) => Answer,
  more?: More,
) {
  return (payload: Payload, caller: Caller) => {
    try {
      return handler(payload, caller);
    } catch (error) {
      const stale = error instanceof StaleError && { isStale: true as const };
      return { ok: false as const, error: messageOf(error), ...stale, ...more };
    }
  };
}

/** The answer to a request. If the request fails, the answer is a refusal with the error message. */
export function answerTo<Answer extends IpcResult>(request: Promise<Answer>): Promise<Answer> {
  return request.catch((error) => ({ ok: false, error: messageOf(error) }) as Answer);
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

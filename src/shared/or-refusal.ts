import type { IpcResult } from './requests/request.ts';

/** Answers a failure of the handler as a refusal with its message, and with `more` where given. */
export function orRefusal<Payload, Answer, More = unknown>(
  handler: (payload: Payload) => Answer,
  more?: More,
) {
  return (payload: Payload) => {
    try {
      return handler(payload);
    } catch (error) {
      return { ok: false as const, error: messageOf(error), ...more };
    }
  };
}

/** The answer to a request; one that fails is refused with the message of its failure. */
export function answerTo<Answer extends IpcResult>(request: Promise<Answer>): Promise<Answer> {
  return request.catch((error) => ({ ok: false, error: messageOf(error) }) as Answer);
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Answers a failure of the handler as a refusal with its message; `more` is what such an answer carries besides. */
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

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

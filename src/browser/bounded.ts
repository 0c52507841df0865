// Limits how long the application waits for a browser: a page that hangs may never answer.

export class CdpTimeoutError extends Error {
  constructor(label: string, ms: number) {
    super(`CDP timeout: ${label} (${ms}ms)`);
    this.name = 'CdpTimeoutError';
  }
}

/**
 * The operation's result, or a `CdpTimeoutError` when it takes longer than `ms`. The operation itself then
 * continues, and its result is ignored.
 */
export function withCdpTimeout<T>(
  operation: () => Promise<T>,
  ms: number,
  label: string,
  onStall?: (label: string) => void,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(new CdpTimeoutError(label, ms));
      onStall?.(label);
    }, ms);
    Promise.try(operation)
      .then(resolve, reject)
      .finally(() => clearTimeout(timer));
  });
}

export function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

// Requests to Google. Errors contain nothing of the request, since it holds secrets.

const TIMEOUT_MS = 30_000;

/** The message for when the user's permission is no longer valid. */
export const RECONNECT = 'Reconnect Google to restore inbox access.';

export class GoogleError extends Error {
  /** The HTTP status of the answer; absent when there was no permission to ask with. */
  readonly status?: number;
  /** The stored permission is no longer valid. */
  readonly reconnect: boolean;

  constructor(status?: number, reconnect = false) {
    super(reconnect ? RECONNECT : `Google request failed (${status}). Try again.`);
    this.status = status;
    this.reconnect = reconnect;
  }
}

/** When the network fails, the error's cause is more precise than the error itself. */
export async function request<Answer>(url: string, options: RequestInit = {}): Promise<Answer> {
  const { ok, status, text } = await exchange(url, options).catch((error) => {
    throw new Error(UNREACHABLE, { cause: error.cause ?? error });
  });
  const answer = parsed(text);
  if (!ok) throw new GoogleError(status, status === 401 || answer.error === 'invalid_grant');
  return answer as Answer;
}

async function exchange(url: string, options: RequestInit) {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  // Refuses redirects, which would send the login to another server.
  const response = await fetch(url, { ...options, redirect: 'error', signal });
  return { ok: response.ok, status: response.status, text: await response.text() };
}

const UNREACHABLE = 'Google could not be reached. Check the internet connection.';

interface NetworkFailure {
  code?: string;
  syscall?: string;
  /** One error for each IP address of a host. */
  errors?: { code?: string }[];
}

/** Whether Google may have received a request that failed with this error. */
export function mayHaveArrived(error: unknown): boolean {
  if (error instanceof GoogleError) return (error.status ?? 0) >= 500;
  const { cause } = error as { cause?: NetworkFailure };
  // Errors while reading or writing mean that a connection existed, even with the codes below.
  if (cause?.syscall === 'read' || cause?.syscall === 'write') return true;
  return !NOT_CONNECTED.test(cause?.code ?? cause?.errors?.[0]?.code ?? '');
}

/**
 * Whether nobody can use the mailbox at the moment: no connection, no valid permission, a fault at Google, or
 * too many requests. Only meaningful for requests that cannot have arrived.
 */
export function isOutOfReach(error: unknown): boolean {
  if (!(error instanceof GoogleError)) return Boolean((error as { cause?: unknown } | undefined)?.cause);
  const { reconnect, status = 0 } = error;
  return reconnect || HAD_ENOUGH.includes(status) || status >= 500;
}

/** Google's status codes for mailboxes that have sent too much today, or that ask too often. */
const HAD_ENOUGH: readonly number[] = [403, 429];

const NOT_CONNECTED = /REFUSED|NOTFOUND|EAI_AGAIN|UNREACH|CONNECT_TIMEOUT|ETIMEDOUT|CERT|TLS|SSL|SIGNATURE/;

function parsed(text: string): { error?: unknown } {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}

// Requests to Google. Errors tell nothing of the request, which holds secrets.

const TIMEOUT_MS = 30_000;

/** What the user has to do where a grant does not hold any more. */
export const RECONNECT = 'Reconnect Google to restore inbox access.';

export class GoogleError extends Error {
  /** The answer's status; absent when there was no grant to ask with. */
  readonly status?: number;
  /** The stored grant does not hold any more. */
  readonly reconnect: boolean;

  constructor(status?: number, reconnect = false) {
    super(reconnect ? RECONNECT : `Google request failed (${status}). Try again.`);
    this.status = status;
    this.reconnect = reconnect;
  }
}

/** When the network fails, the error's cause says more than the error. */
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
  // A redirect would carry the login to another server.
  const response = await fetch(url, { ...options, redirect: 'error', signal });
  return { ok: response.ok, status: response.status, text: await response.text() };
}

const UNREACHABLE = 'Google could not be reached. Check the internet connection.';

interface NetworkFailure {
  code?: string;
  syscall?: string;
  /** One error for each address of a host. */
  errors?: { code?: string }[];
}

/** Whether Google may have received a request that failed like this. */
export function mayHaveArrived(error: unknown): boolean {
  if (error instanceof GoogleError) return (error.status ?? 0) >= 500;
  const { cause } = error as { cause?: NetworkFailure };
  // An open connection can fail with the codes below, too.
  if (cause?.syscall === 'read' || cause?.syscall === 'write') return true;
  return !NOT_CONNECTED.test(cause?.code ?? cause?.errors?.[0]?.code ?? '');
}

/**
 * Whether nothing gets through to the mailbox for now: there is no connection, no grant any more, or Google
 * is out of order or has had enough. To be asked where nothing can have arrived.
 */
export function isOutOfReach(error: unknown): boolean {
  if (!(error instanceof GoogleError)) return Boolean((error as { cause?: unknown } | undefined)?.cause);
  const { reconnect, status = 0 } = error;
  return reconnect || HAD_ENOUGH.includes(status) || status >= 500;
}

/** Google's answers to a mailbox that has sent too much today, and to one that asks too often. */
const HAD_ENOUGH: readonly number[] = [403, 429];

const NOT_CONNECTED = /REFUSED|NOTFOUND|EAI_AGAIN|UNREACH|CONNECT_TIMEOUT|ETIMEDOUT|CERT|TLS|SSL|SIGNATURE/;

function parsed(text: string): { error?: unknown } {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}

// One exchange with Google. What went wrong is told without anything of the request, which holds secrets.

const TIMEOUT_MS = 30_000;

const RECONNECT = 'Reconnect Google to restore inbox access.';

export class GoogleError extends Error {
  /** Of the answer; absent when there was no grant to ask with. */
  readonly status?: number;
  /** The stored grant does not hold any more. */
  readonly reconnect: boolean;

  constructor(status?: number, reconnect = false) {
    super(reconnect ? RECONNECT : `Google request failed (${status}). Try again.`);
    this.status = status;
    this.reconnect = reconnect;
  }
}

/** A failure of the network is thrown as it is. */
export async function request<Answer>(url: string, options: RequestInit = {}): Promise<Answer> {
  // A redirect would carry the login to another server.
  const response = await fetch(url, {
    ...options,
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  const answer = parsed(await response.text());
  if (!response.ok) {
    throw new GoogleError(response.status, response.status === 401 || answer.error === 'invalid_grant');
  }
  return answer as Answer;
}

/** Whether Google may have received a request that failed like this. */
export function mayHaveArrived(error: unknown): boolean {
  if (error instanceof GoogleError) return (error.status ?? 0) >= 500;
  const { cause } = error as { cause?: { code?: string; errors?: { code?: string }[] } };
  return !NOT_CONNECTED.test(cause?.code ?? cause?.errors?.[0]?.code ?? '');
}

/** Nothing gets through to the mailbox: there is no connection, or no grant any more. */
export const isOutOfReach = (error: unknown): boolean =>
  error instanceof GoogleError ? error.reconnect : !mayHaveArrived(error ?? {});

const NOT_CONNECTED = /REFUSED|NOTFOUND|EAI_AGAIN|UNREACH|CONNECT_TIMEOUT|ETIMEDOUT|CERT|TLS|SSL|SIGNATURE/;

function parsed(text: string): { error?: unknown } {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}

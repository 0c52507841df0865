// One request to a web service, with limits for time and size.

export interface HttpAnswer {
  status: number;
  text: string;
}

/**
 * Sends the body as JSON in a POST request; without a body, a GET request. Throws `timeoutText`, or a sentence
 * about what is wrong with the network. Redirects are only followed on request: they would send keys to another
 * server, except those in the `authorization` header.
 */
export async function exchange(
  url: string,
  request: {
    headers: Record<string, string>;
    body?: unknown;
    timeoutMs: number;
    timeoutText?: string;
    redirect?: 'follow';
    /** The largest answer in bytes. The rest is dropped. */
    longest?: number;
  },
): Promise<HttpAnswer> {
  const { headers, body, timeoutMs, timeoutText = 'timeout', redirect = 'manual', longest } = request;
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), timeoutMs);
  try {
    const response = await fetch(url, {
      redirect,
      signal: limit.signal,
      ...(body === undefined
        ? { headers }
        : {
            method: 'POST',
            headers: { 'content-type': 'application/json', ...headers },
            body: JSON.stringify(body, wellFormed),
          }),
    });
    return { status: response.status, text: await textOf(response, longest) };
  } catch (error) {
    if (limit.signal.aborted) throw new Error(timeoutText);
    throw new UnreachableError(networkErrorText(error));
  } finally {
    clearTimeout(timer);
  }
}

async function textOf(response: Response, longest = Number.POSITIVE_INFINITY): Promise<string> {
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > longest) break;
  }
  return new TextDecoder().decode(Buffer.concat(chunks));
}

/** The server cannot be reached, or has broken off its answer. */
class UnreachableError extends Error {}
export const isUnreachable = (error: unknown): boolean => error instanceof UnreachableError;

export function bearer(key: string | undefined): Record<string, string> {
  return key ? { authorization: `Bearer ${key}` } : {};
}

/** The message in a service's error, which can be a text or an object; otherwise `otherwise`. */
export function errorMessage(error: unknown, otherwise?: string): string {
  if (typeof error === 'string') return error;
  const { message, type } = error as { message?: unknown; type?: unknown };
  return String(message || otherwise || type || JSON.stringify(error));
}

/** The service's own names for its error, which do not depend on a language. */
export function errorCodes(error: unknown): string[] {
  const { code, type, details } = (error ?? {}) as Record<string, unknown>;
  const reasons = Array.isArray(details) ? details.map((detail) => detail?.reason) : [];
  return [code, type, ...reasons].filter((name) => typeof name === 'string');
}

/** Local servers accept any short word as a key. It is no secret, and may also occur in a normal sentence. */
const SHORTEST_SECRET = 8;

/** Removes the key from a server's error message, even if the message was cut in the middle of the key. */
export function withoutSecret(text: string, secret = ''): string {
  if (secret.length < SHORTEST_SECRET) return text;
  const whole = text.replaceAll(secret, '•••');
  for (let length = secret.length - 1; length >= SHORTEST_SECRET; length--) {
    if (whole.endsWith(secret.slice(0, length))) return `${whole.slice(0, -length)}•••`;
  }
  return whole;
}

/** Repairs texts that were cut in the middle of an emoji, which some services refuse. */
function wellFormed(_key: string, value: unknown): unknown {
  return typeof value === 'string' ? value.toWellFormed() : value;
}

function networkErrorText(error: unknown): string {
  const { cause } = error as Error;
  // An error without a cause means that nothing was sent. Its message is not used, since it contains the
  // address or the key.
  return cause ? networkTrouble(cause) : 'The address or the key holds characters that cannot be sent.';
}

/** What an error of the network means, for people who do not know its codes. */
export function networkTrouble(error: unknown): string {
  // There is one error for each IP address of the server.
  const { code, errors } = error as { code?: string; errors?: { code?: string }[] };
  const said = code ?? errors?.[0]?.code ?? '';
  return TROUBLES.find(([codes]) => codes.test(said))?.[1] ?? 'The server could not be reached.';
}

const TROUBLES: [RegExp, string][] = [
  [/NOTFOUND|EAI_AGAIN/, 'The server could not be found.'],
  [/CERT|SIGNATURE/, 'This computer does not trust the certificate of the server.'],
  [/TIMEDOUT|TIMEOUT/, 'The server did not answer in time.'],
  [/^HPE|SSL|EPROTO/, 'Something else than a web service answers at this address.'],
  [/RESET|EPIPE|UND_ERR_SOCKET/, 'The connection to the server broke off.'],
];

// One exchange with a web service, bounded from the first byte to the last.

export interface HttpAnswer {
  status: number;
  text: string;
}

/**
 * Posts the body as JSON, or gets when there is none. Fails with `timeoutText` or the network's own
 * error. Redirects are not followed unless asked for: they would carry keys to another server, all but
 * those in the `authorization` header.
 */
export async function exchange(
  url: string,
  request: {
    headers: Record<string, string>;
    body?: unknown;
    timeoutMs: number;
    timeoutText?: string;
    redirect?: 'follow';
    /** In bytes. Of a longer answer only the beginning is read. */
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
    throw new Error(limit.signal.aborted ? timeoutText : networkErrorText(error));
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

export function bearer(key: string | undefined): Record<string, string> {
  return key ? { authorization: `Bearer ${key}` } : {};
}

/** What a service says about its error, which comes as a text or as an object, else `otherwise`. */
export function errorMessage(error: unknown, otherwise?: string): string {
  if (typeof error === 'string') return error;
  const { message, type } = error as { message?: unknown; type?: unknown };
  return String(message || otherwise || type || JSON.stringify(error));
}

/** Local bridges take any short word as a key; such a word is no secret and may well be in a sentence. */
const SHORTEST_SECRET = 8;

/** Takes a key that a server repeats in its error out of the text, which may have been cut in the middle of it. */
export function withoutSecret(text: string, secret = ''): string {
  if (secret.length < SHORTEST_SECRET) return text;
  const whole = text.replaceAll(secret, '•••');
  for (let length = secret.length - 1; length >= SHORTEST_SECRET; length--) {
    if (whole.endsWith(secret.slice(0, length))) return `${whole.slice(0, -length)}•••`;
  }
  return whole;
}

/** Texts cut in the middle of an emoji are refused by some services. */
function wellFormed(_key: string, value: unknown): unknown {
  return typeof value === 'string' ? value.toWellFormed() : value;
}

function networkErrorText(error: unknown): string {
  const cause = (error as Error).cause as (Error & { errors?: Error[]; code?: string }) | undefined;
  // Without a cause nothing was sent, and the message repeats the address or the key.
  if (!cause) return 'The address or the key holds characters that cannot be sent.';
  return cause.message || cause.errors?.[0]?.message || cause.code || 'network error';
}

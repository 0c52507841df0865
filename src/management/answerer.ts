// Handles an authorised request of a program: finds the route, reads the input, and removes all secrets from
// the answer.

import type { LoopbackAnswer, LoopbackRequest } from '../platform/platform.ts';
import { isRecord, messageOf } from '../shared/shared.ts';
import { type Input, type Route, RouteError } from './route.ts';
import { withoutCredentials } from './without-credentials.ts';

/**
 * Turns a list of routes into one request handler. The first route whose method and pattern both
 * fit answers; its captured path segments are decoded, so an id may contain escaped characters. An
 * answer with `ok: false` becomes status 400, and `onChanged` runs just for a non-GET request that
 * was not refused. Anything thrown on the way, also by a broken escape in the path, ends in the
 * catch as an error answer.
 */
export function answerer(routes: Route[], onChanged: (path: string) => void) {
  return async (request: LoopbackRequest): Promise<LoopbackAnswer> => {
    const { method, path, query } = request;
    try {
      for (const route of routes) {
        const match = route.method === method && route.pattern.exec(path);
        if (!match) continue;
        const given = await route.answer({
          body: readBody(request),
          segments: match.slice(1).map(decodeURIComponent),
          query: Object.fromEntries(query),
        });
        const isRefusal = 'ok' in given && given.ok === false;
        if (!isRefusal && method !== 'GET') onChanged(path);
        return json(given, isRefusal ? 400 : 200);
      }
      const known = routes.map((route) => `${route.method} ${route.path}`);
      return json({ ok: false, error: `No route: ${method} ${path}`, routes: known }, 404);
    } catch (error) {
      return json({ ok: false, error: messageOf(error) }, error instanceof RouteError ? error.status : 500);
    }
  };
}

/** For requests that only read or delete, an unreadable body is ignored. */
function readBody({ method, body, isTooLong }: LoopbackRequest): Input {
  const isNeeded = method !== 'GET' && method !== 'DELETE';
  if (isTooLong && isNeeded) throw new Error('Body too large');
  if (!body) return {};
  try {
    const value: unknown = JSON.parse(body);
    // Valid JSON that is no record counts as an empty input, so routes can destructure the body
    // without a check.
    return isRecord(value) ? value : {};
  } catch {
    if (isNeeded) throw new Error('Invalid JSON body');
    return {};
  }
}

export function json(answer: object, status = 200): LoopbackAnswer {
  // Error answers pass through here too, so their messages are also filtered.
  return {
    status,
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(withoutCredentials(answer)),
  };
}

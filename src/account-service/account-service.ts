// A small account service on this computer. It replaces the maker's backend, so that a fresh copy of the
// application works without any server: it signs in the user of this computer, stores in the data folder what
// would go to the maker, and asks a language model that the user provides.

import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { type LoopbackAnswer, type LoopbackServer, serveLoopback } from '../platform/platform.ts';
import { createModel } from './model.ts';
import { createRecords } from './records.ts';
import { createSignIn } from './sign-in.ts';
import { createTokens } from './tokens.ts';

export { browserPage } from './browser-page.ts';

// biome-ignore lint/suspicious/noExplicitAny: comes from outside; code that uses it checks what it takes
type Body = Record<string, any>;

/** `env` may name the language model: TARVO_MODEL_URL, TARVO_MODEL_KEY, TARVO_MODEL. */
export async function startAccountService(dataDir: string, env: NodeJS.ProcessEnv): Promise<LoopbackServer> {
  const folder = join(dataDir, 'account-service');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const records = createRecords(folder);
  const tokens = createTokens(join(folder, 'signing-key'), records);
  const signIn = createSignIn(tokens);
  const model = createModel(env, records);

  const open: Record<string, (body: Body) => LoopbackAnswer> = {
    'POST /auth/validate'({ token }) {
      const claims = tokens.read(token);
      return claims
        ? json({ ok: true, user: claims.user })
        : json({ ok: false, error: 'invalid_token' }, 401);
    },
    'POST /auth/logout'({ token }) {
      tokens.end(token);
      return json({ ok: true });
    },
  };

  const signedIn: Record<string, (body: Body) => LoopbackAnswer | Promise<LoopbackAnswer>> = {
    'GET /terms/status': () => json(records.termsStatus()),
    'POST /terms/accept': (body) => json(records.acceptTerms(body)),
    'POST /feedback': (body) => json(records.addFeedback(body)),
    'POST /analytics/events': (body) => json(records.addEvents(body.events)),
    'GET /llm/ping': () => json(model.status()),
    'POST /llm/complete': async (body) => {
      const { status, ...answer } = await model.complete(body);
      return json(answer, status);
    },
    'GET /config/persona-key': () => json(model.personaSettings),
  };

  return serveLoopback(async ({ method, path, query, headers, body, isTooLong }) => {
    if (isTooLong) return { status: 413 };
    const route = `${method} ${path}`;
    if (route === 'GET /auth/google') return signIn.page(query.get('callback') ?? '');
    if (route === 'POST /auth/google') return signIn.confirm(new URLSearchParams(body).get('ticket') ?? '');
    if (!open[route] && !signedIn[route]) return json({ ok: false, error: 'not_found' }, 404);
    const content = body ? readObject(body) : {};
    if (!content) return json({ ok: false, error: 'The request is no JSON object.' }, 400);
    if (open[route]) return open[route](content);
    const token = /^Bearer (.+)$/i.exec(headers.authorization ?? '')?.[1];
    if (!tokens.read(token)) return json({ ok: false, error: 'session_expired' }, 401);
    try {
      return await signedIn[route](content);
    } catch (error) {
      return json({ ok: false, error: (error as Error).message }, 500);
    }
  });
}

function json(content: object, status = 200): LoopbackAnswer {
  return { status, headers: { 'content-type': 'application/json' }, body: JSON.stringify(content) };
}

function readObject(text: string): Body | null {
  try {
    const value = JSON.parse(text);
    return value && typeof value === 'object' ? value : null;
  } catch {
    return null;
  }
}

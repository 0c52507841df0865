// A stand-in for Google with one mailbox, on a local port: the page that asks the owner for permission, the
// tokens, and the Gmail API.

import { createHash, randomUUID } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { payloadOf } from './payload.ts';

export interface GoogleDouble {
  /** Use these in place of Google's own addresses. */
  addresses: Record<'consent' | 'token' | 'api', string>;
  /** The owner of the mailbox. */
  email: string;
  /** The permissions that the owner grants; null: they decline. */
  grants: string | null;
  /** Adds a mail to the mailbox, and returns its id. */
  receive(message: string, labels?: string[]): string;
  remove(id: string): void;
  /** The mails that were sent, with their Message-IDs. */
  sent: { raw: string; threadId?: string; messageId: string }[];
  /** All requests to the API, without the host. */
  requests: string[];
  /** Called before each answer. It can return another answer, or `cut` to close the connection. */
  trouble?: (path: string) => { status: number; body?: unknown } | 'cut' | undefined;
  /** All tokens that were issued. */
  tokens(): string[];
  /** Makes all issued tokens invalid. With `grant`, no new ones can be requested either. */
  revoke(grant?: boolean): void;
  /** Deletes the history of changes up to now. */
  forgetHistory(): void;
  close(): Promise<void>;
}

interface Stored {
  id: string;
  labelIds: string[];
  date: number;
  message: string;
  historyId: number;
}

const READ_AND_SEND = ['readonly', 'send'].map((right) => `https://www.googleapis.com/auth/gmail.${right}`);
const MAILBOX = '/gmail/v1/users/me/';
/** Small, so that there are several pages. */
const PAGE = 3;

export async function startGoogle(email = 'ada@shop.example'): Promise<GoogleDouble> {
  const messages: Stored[] = [];
  const asked = new Map<string, { challenge: string; redirectUri: string }>();
  const access = new Set<string>();
  const refresh = new Set<string>();
  let historyId = 1000;
  let forgotten = 0;

  const server = createServer(async (incoming, response) => {
    const url = new URL(incoming.url ?? '', google.addresses.api);
    const path = url.pathname.replace(MAILBOX, '');
    const trouble = google.trouble?.(path);
    const body = await textOf(incoming);
    if (trouble === 'cut') return void incoming.socket.destroy();
    if (trouble) return send(response, trouble.status, trouble.body);
    if (url.pathname === '/o/oauth2/v2/auth') return consent(url.searchParams, response);
    if (url.pathname === '/token') {
      const given = token(new URLSearchParams(body));
      return send(response, given ? 200 : 400, given ?? { error: 'invalid_grant' });
    }
    google.requests.push(`${incoming.method} ${path}${url.search}`);
    if (!access.has(incoming.headers.authorization?.replace('Bearer ', '') ?? '')) {
      return send(response, 401, { error: { code: 401, message: 'Invalid Credentials' } });
    }
    const answer = await mailbox(path, url.searchParams, body);
    send(response, answer ? 200 : 404, answer ?? { error: { code: 404 } });
  });

  function consent(query: URLSearchParams, response: ServerResponse): void {
    const redirectUri = query.get('redirect_uri') ?? '';
    const back = new URL(redirectUri);
    back.searchParams.set('state', query.get('state') ?? '');
    if (google.grants === null) back.searchParams.set('error', 'access_denied');
    else {
      const code = randomUUID();
      asked.set(code, { challenge: query.get('code_challenge') ?? '', redirectUri });
      back.searchParams.set('code', code);
    }
    response.writeHead(302, { location: back.href }).end();
  }

  function token(form: URLSearchParams): Record<string, unknown> | undefined {
    const given = randomUUID();
    const answer: Record<string, unknown> = { access_token: given, expires_in: 3599, token_type: 'Bearer' };
    if (form.get('grant_type') === 'authorization_code') {
      const question = asked.get(form.get('code') ?? '');
      asked.delete(form.get('code') ?? '');
      const proof = createHash('sha256')
        .update(form.get('code_verifier') ?? '')
        .digest('base64url');
      if (question?.challenge !== proof || question.redirectUri !== form.get('redirect_uri')) {
        return undefined;
      }
      answer.refresh_token = randomUUID();
      answer.scope = google.grants;
      refresh.add(String(answer.refresh_token));
    } else if (!refresh.has(form.get('refresh_token') ?? '')) {
      return undefined;
    }
    access.add(given);
    return answer;
  }

  async function mailbox(path: string, query: URLSearchParams, body: string): Promise<unknown> {
    if (path === 'profile') return { emailAddress: google.email, historyId: String(historyId) };
    if (path === 'messages/send') {
      const { raw, threadId } = JSON.parse(body);
      const messageId = `<${randomUUID()}@mail.gmail.com>`;
      const text = Buffer.from(raw, 'base64url').toString();
      google.sent.push({ raw: text, ...(threadId && { threadId }), messageId });
      const id = google.receive(text.replace(/^Message-ID:.*$/im, `Message-ID: ${messageId}`), ['SENT']);
      return { id, threadId: threadId ?? randomUUID(), labelIds: ['SENT'] };
    }
    if (path === 'messages') {
      const after = Number(/after:(\d+)/.exec(query.get('q') ?? '')?.[1]) * 1000;
      const found = messages.filter(({ date, labelIds }) => date > after && !labelIds.includes('SENT'));
      const { page, nextPageToken } = pageOf(found, query);
      return { messages: page.map(({ id }) => ({ id })), nextPageToken };
    }
    if (path === 'history') {
      const start = Number(query.get('startHistoryId'));
      if (start < forgotten) return undefined;
      const { page, nextPageToken } = pageOf(
        messages.filter((message) => message.historyId > start),
        query,
      );
      const history = page.map(({ id }) => ({ messagesAdded: [{ message: { id } }] }));
      return { ...(history.length > 0 && { history }), historyId: String(historyId), nextPageToken };
    }
    const [, data] = /^messages\/[^/]+\/attachments\/(.+)$/.exec(path) ?? [];
    if (data) return { size: data.length, data };
    const found = messages.find(({ id }) => path === `messages/${id}`);
    if (!found) return undefined;
    const { id, labelIds, message } = found;
    const payload = await payloadOf(message, query.get('format') === 'full');
    return { id, threadId: id, labelIds, payload };
  }

  server.listen(0, '127.0.0.1');
  await new Promise((ready) => server.once('listening', ready));
  const here = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const google: GoogleDouble = {
    addresses: { consent: `${here}/o/oauth2/v2/auth`, token: `${here}/token`, api: `${here}${MAILBOX}` },
    email,
    grants: READ_AND_SEND.join(' '),
    sent: [],
    requests: [],
    receive(message, labelIds = ['INBOX']) {
      const id = randomUUID();
      messages.push({ id, labelIds, message, date: Date.now(), historyId: ++historyId });
      return id;
    },
    remove(id) {
      messages.splice(
        messages.findIndex((message) => message.id === id),
        1,
      );
    },
    tokens: () => [...access, ...refresh],
    revoke(grant = false) {
      access.clear();
      if (grant) refresh.clear();
    },
    forgetHistory() {
      forgotten = historyId + 1;
      historyId += 2;
    },
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
  return google;
}

function pageOf<T>(rows: T[], query: URLSearchParams): { page: T[]; nextPageToken?: string } {
  const start = Number(query.get('pageToken') ?? 0);
  const end = start + PAGE;
  return { page: rows.slice(start, end), ...(end < rows.length && { nextPageToken: String(end) }) };
}

async function textOf(incoming: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  return Buffer.concat(chunks).toString();
}

function send(response: ServerResponse, status: number, body: unknown = {}): void {
  response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(JSON.stringify(body));
}

// Stand-ins for web sites, under their real names, to be used with a real browser. The browser finds
// https://www.reddit.com/ here, and cannot reach any other address, so that no test ever contacts the real
// internet.

import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { makeCertificate } from './certificate.ts';

export interface SiteRequest {
  method: string;
  url: URL;
  cookies: Record<string, string>;
  headers: IncomingMessage['headers'];
  body: string;
  /** The fields of a submitted form. */
  form: URLSearchParams;
}

/** A text is a page. Undefined means "not found". */
export type SiteAnswer =
  | string
  | undefined
  | { status?: number; headers?: Record<string, string | string[]>; body?: string | Buffer };

/** Return a promise that never settles for a site that never answers. */
export type Site = (request: SiteRequest) => SiteAnswer | Promise<SiteAnswer>;

export interface Sites {
  /** For `TARVO_BROWSER_ARGS`, or split into words for a browser that a test starts itself. */
  browserArgs: string;
  /** The port of all stand-ins, for `outside.ts`. */
  port: number;
  names: string[];
  /** All requests so far, in order. */
  requests: SiteRequest[];
  close(): Promise<void>;
}

/** Each name includes all subdomains: `serveSites({ 'reddit.com': (request) => … })`. */
export async function serveSites(sites: Record<string, Site>): Promise<Sites> {
  const { fingerprint, ...certificate } = makeCertificate();
  const requests: SiteRequest[] = [];
  const server = createServer(certificate, async (incoming, outgoing) => {
    try {
      const request = await readRequest(incoming);
      requests.push(request);
      const { hostname } = request.url;
      const name = Object.keys(sites).find(
        (domain) => hostname === domain || hostname.endsWith(`.${domain}`),
      );
      const answer = await sites[name ?? '']?.(request);
      const page =
        typeof answer === 'string' ? { body: answer } : (answer ?? { status: 404, body: 'Not found' });
      outgoing.writeHead(page.status ?? 200, { 'content-type': 'text/html; charset=utf-8', ...page.headers });
      outgoing.end(page.body);
    } catch (error) {
      outgoing.writeHead(500, { 'content-type': 'text/plain' }).end(String(error));
    }
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const here = `127.0.0.1:${port}`;
  const rules = Object.keys(sites).flatMap((domain) => [`MAP ${domain} ${here}`, `MAP *.${domain} ${here}`]);
  return {
    browserArgs: [
      `--host-resolver-rules="${[...rules, 'MAP * ~NOTFOUND', 'EXCLUDE 127.0.0.1', 'EXCLUDE localhost'].join(', ')}"`,
      `--ignore-certificate-errors-spki-list=${fingerprint}`,
      // The application's own, and processes that the browser keeps ready and that cost a fifth of the time.
      '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,SpareRendererForSitePerProcess',
    ].join(' '),
    port,
    names: Object.keys(sites),
    requests,
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

async function readRequest(incoming: IncomingMessage): Promise<SiteRequest> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  const body = Buffer.concat(chunks).toString();
  const { method = 'GET', headers, url = '/' } = incoming;
  const cookies = (headers.cookie ?? '').split('; ').flatMap((pair) => {
    const [name, ...value] = pair.split('=');
    return name ? [[name, value.join('=')]] : [];
  });
  return {
    method,
    url: new URL(url, `https://${headers.host}`),
    cookies: Object.fromEntries(cookies),
    headers,
    body,
    form: new URLSearchParams(body),
  };
}

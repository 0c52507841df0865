// The part of GitHub's REST API that lists commits, on a local port. As on the real one, private repositories
// are hidden from anybody without a token.

import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface GithubRepository {
  /** Newest first. */
  commits: { sha: string; message: string; merge?: true }[];
  /** Tokens that can read it. Default: it is public. */
  tokens?: string[];
  /** The new name after the repository was renamed. Requests are redirected there. */
  movedTo?: string;
}

export interface GithubDouble {
  url: string;
  repositories: Record<string, GithubRepository>;
  /** If set, every request gets this status. */
  status?: number;
  close(): Promise<void>;
}

const KNOWN_TOKENS = /^Bearer gh[a-z]_/;

export async function startGithub(repositories: GithubDouble['repositories']): Promise<GithubDouble> {
  const server = createServer(({ url = '/', headers }, response) => {
    const send = (status: number, body: unknown, more = {}) =>
      response
        .writeHead(status, { 'content-type': 'application/json; charset=utf-8', ...more })
        .end(JSON.stringify(body));
    const { pathname, searchParams } = new URL(url, double.url);
    const { authorization } = headers;
    if (!headers['user-agent']) return send(403, 'Request forbidden by administrative rules.');
    if (double.status) return send(double.status, { message: 'Sorry' });
    if (authorization && !KNOWN_TOKENS.test(authorization)) return send(401, { message: 'Bad credentials' });

    const name = /^\/repos\/(.+)\/commits$/.exec(pathname)?.[1] ?? '';
    const repository = double.repositories[name];
    const token = authorization?.replace('Bearer ', '') ?? '';
    if (!repository || (repository.tokens && !repository.tokens.includes(token))) {
      return send(404, { message: 'Not Found' });
    }
    if (repository.movedTo) {
      const location = `${double.url}${url.replace(name, repository.movedTo)}`;
      return send(301, { message: 'Moved Permanently', url: location }, { location });
    }
    if (repository.commits.length === 0) return send(409, { message: 'Git Repository is empty.' });
    const count = Number(searchParams.get('per_page') ?? 30);
    send(
      200,
      repository.commits.slice(0, count).map(({ sha, message, merge }) => ({
        sha,
        commit: { message, author: { name: 'Ada' } },
        parents: merge ? [{}, {}] : [{}],
      })),
    );
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const double: GithubDouble = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    repositories,
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
  return double;
}

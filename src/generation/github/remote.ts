// Reads a repository through GitHub's REST API.

import { type AnswerOf, messageOf } from '../../shared/shared.ts';
import { bearer, exchange } from '../http.ts';
import { parseJson } from '../json.ts';
import { type Commit, messageParts } from './commit.ts';

const API = 'https://api.github.com';
const TIMEOUT_MS = 10_000;

type RefusalCode = 'bad_token' | 'forbidden' | 'private_no_token' | 'not_found_with_token';

/**
 * The answer is cast to this type without a check of its fields. Only `author`, `committer` and
 * the list itself are guarded where they are used.
 */
interface ListedCommit {
  sha: string;
  commit: { message: string; author: { name: string } | null; committer?: { date: string } | null };
  parents: unknown[];
}

/**
 * One commit is enough here, since the status alone tells whether the repository can be read.
 * Failures are returned as an answer, while `remoteCommits` throws them.
 */
export async function verifyRemote(
  address: string,
  token: string,
  apiUrl?: string,
): Promise<AnswerOf<'github-verify-repo'>> {
  const repository = parseRepository(address);
  if (!repository) return { ok: false, error: 'Invalid GitHub URL.' };
  try {
    const { status, commits } = await listCommits(repository, token, 1, apiUrl);
    return status === 200
      ? { ok: true, sha: commits[0]?.sha.slice(0, 7) ?? '', private: false }
      : refusal(status, Boolean(token));
  } catch (error) {
    return { ok: false, error: messageOf(error) };
  }
}

export async function remoteCommits(
  address: string,
  token: string,
  count: number,
  apiUrl?: string,
): Promise<Commit[]> {
  const repository = parseRepository(address);
  if (!repository) throw new Error('Invalid GitHub URL.');
  // The list includes merges, which are removed afterwards, so more commits are requested than needed.
  const { status, commits } = await listCommits(repository, token, Math.min(100, 3 * count), apiUrl);
  // This has to come before the next check, or a repository without commits would count as a
  // failure.
  if (status === 409) return []; // no commits yet
  if (status !== 200) throw new Error(`GitHub returned ${status}`);
  // Merges go first, so that they do not use up `count`. For a count of 10, 30 commits are
  // requested; if 25 of them are merges, only 5 are returned. The time is the committer's, as in
  // `localCommits`.
  return commits
    .filter(({ parents }) => parents.length < 2)
    .slice(0, count)
    .map(({ sha, commit: { message, author, committer } }) => ({
      sha,
      ...messageParts(message),
      author: author?.name ?? '',
      ...(committer && { at: Date.parse(committer.date) }),
    }));
}

/** "owner/repository" from any address of the repository; undefined when there is none. */
function parseRepository(address: string): string | undefined {
  const text = (address ?? '').trim();
  const [, owner = '', name = ''] =
    /^(?:[\w+]+:\/\/)?(?:[^/@]+@)?(?:www\.)?github\.com[/:]([^/]+)\/([^/?#]+)/i.exec(text) ??
    /^([^/]+)\/([^/]+)$/.exec(text) ??
    [];
  const repository = name.replace(/\.git$/i, '');
  // Both parts become part of the request's path, so slashes, "%" and names made only of dots are
  // refused. "github.com/owner" matches the short form above, but fails here because an owner
  // cannot contain a dot.
  return /^[\w-]+$/.test(owner) && /^(?!\.+$)[\w.-]+$/.test(repository)
    ? `${owner}/${repository}`
    : undefined;
}

/**
 * An HTTP error does not throw. Its body is no list, so `commits` is empty, and callers must look
 * at `status` to tell this from an empty repository.
 */
async function listCommits(repository: string, token: string, count: number, apiUrl = API) {
  const { status, text } = await exchange(`${apiUrl}/repos/${repository}/commits?per_page=${count}`, {
    headers: {
      accept: 'application/vnd.github+json',
      'x-github-api-version': '2022-11-28',
      ...bearer(token),
    },
    timeoutMs: TIMEOUT_MS,
    // GitHub redirects requests for a renamed repository.
    redirect: 'follow',
  });
  const list = parseJson(text);
  return { status, commits: (Array.isArray(list) ? list : []) as ListedCommit[] };
}

function refusal(status: number, withToken: boolean): AnswerOf<'github-verify-repo'> {
  const because = (code: RefusalCode, error: string) => ({ ok: false as const, code, error });
  if (status === 401) {
    return because(
      'bad_token',
      "GitHub rejected this token. Generate a new one on GitHub's token settings page.",
    );
  }
  if (status === 403) {
    return because(
      'forbidden',
      'Token lacks repo access. Classic PATs need the `repo` scope; fine-grained PATs need `Contents: read` on this repo.',
    );
  }
  // GitHub also answers 404 for a private repository that the request may not see, so the advice
  // depends on whether a token was sent.
  if (status === 404 && withToken) {
    return because(
      'not_found_with_token',
      'Repo not found — double-check the URL. If the token is fine-grained, make sure this repo is in its allowed list.',
    );
  }
  if (status === 404) {
    return because(
      'private_no_token',
      "Repo is private (or doesn't exist). Paste a PAT below and verify again.",
    );
  }
  return { ok: false, error: `GitHub returned ${status}` };
}

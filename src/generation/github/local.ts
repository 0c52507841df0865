// Reads a repository on this computer through the `git` command line. No shell is involved, and the folder's
// path is the only argument that comes from outside.

import { execFile } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { promisify } from 'node:util';
import type { AnswerOf } from '../../shared/shared.ts';
import { type Commit, messageParts } from './commit.ts';

export interface Tag {
  name: string;
  /** The tag's message; empty for a plain tag. */
  message: string;
  /** The newest commit of the tag, without merges as everywhere. */
  sha: string;
}

export async function verifyLocal(folder: string): Promise<AnswerOf<'github-verify-repo'>> {
  try {
    const sha = await headOf(folder);
    const count = sha && (await git(folder, 'rev-list', '--count', 'HEAD').catch(() => ''));
    return { ok: true, sha, count: Number(count) };
  } catch {
    return { ok: false, error: 'Not a valid git repo.' };
  }
}

export async function localCommits(folder: string, count: number): Promise<Commit[]> {
  if (!(await headOf(folder))) return [];
  // Without this option, signatures would add lines between the commits.
  const format = ['--no-show-signature', '-z', '--format=%H%n%an%n%ct%n%B'];
  const answer = await git(folder, 'log', '--no-merges', `--max-count=${count}`, ...format);
  return answer
    .split('\0')
    .filter(Boolean)
    .map((commit) => {
      const [sha, author, seconds, ...message] = commit.split('\n');
      return { sha, author, at: 1000 * Number(seconds), ...messageParts(message.join('\n')) };
    });
}

export async function newestTag(folder: string): Promise<Tag | null> {
  const fields = ['refname:strip=2', 'objecttype', 'contents:subject', '*objectname', 'objectname'];
  const format = `--format=${fields.map((field) => `%(${field})`).join('%00')}`;
  const answer = await git(folder, 'for-each-ref', '--sort=-creatordate', '--count=1', format, 'refs/tags');
  if (!answer) return null;
  const [name, type, subject, target, own] = answer.split('\0');
  // An annotated tag points to its commit. For a plain tag, git returns the commit's own message.
  const commit = ['--no-merges', '--no-show-signature', '--max-count=1', '--format=%H', target || own];
  const sha = await git(folder, 'log', ...commit).catch(() => '');
  return { name, message: type === 'tag' ? subject : '', sha };
}

/** The newest commit; empty when there is none yet. Throws when the folder is not in a repository. */
async function headOf(folder: string): Promise<string> {
  await git(folder, 'rev-parse', '--git-dir');
  return git(folder, 'rev-parse', '--verify', '--quiet', 'HEAD').catch(() => '');
}

/**
 * Keeps git offline. A repository can declare that parts of it are missing, and which command fetches them,
 * so a downloaded one could run any program.
 */
const OFFLINE = { GIT_ALLOW_PROTOCOL: 'none', GIT_NO_LAZY_FETCH: '1' };

async function git(folder: string, ...args: string[]): Promise<string> {
  // A relative path would depend on the folder from which the application was started.
  if (!isAbsolute(folder)) throw new Error('No folder of a git repository is set.');
  try {
    const { stdout } = await promisify(execFile)('git', ['-C', folder, ...args], {
      env: { ...process.env, ...OFFLINE },
      timeout: 5000,
      windowsHide: true,
      maxBuffer: 16 * 1024 * 1024,
    });
    return stdout.trim();
  } catch (error) {
    const { killed, code, stderr } = error as { killed?: boolean; code?: string | number; stderr?: string };
    if (killed) throw new Error('git did not answer in time.');
    if (code === 'ENOENT') throw new Error('git is not installed.');
    throw new Error(stderr?.trim().split('\n')[0] || 'git could not read the repository.');
  }
}

import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  createGithubRequests,
  formatSingleCommit,
  type GithubSettings,
  getRecentCommits,
  githubCheckForPost,
  linkedSince,
} from '../../src/generation/generation.ts';
import { messageParts } from '../../src/generation/github/commit.ts';
import type { Agent, PayloadOf } from '../../src/shared/shared.ts';
import { type GithubDouble, startGithub } from '../doubles/github.ts';
import { createRepository } from '../doubles/repository.ts';
import { ENDS, inThread } from '../doubles/thread.ts';
import { temporaryFolder } from '../store/temporary.ts';

const sha = (n: number) => String(n).repeat(40);
const TOKEN = 'ghp_secret';
let github: GithubDouble;

beforeAll(async () => {
  github = await startGithub({
    'ada/tool': {
      commits: [
        { sha: sha(3), message: 'Add dark mode\n\nLong story' },
        { sha: sha(2), message: 'Merge branch main', merge: true },
        { sha: sha(1), message: 'Fix login' },
      ],
    },
    'ada/secret': { commits: [{ sha: sha(4), message: 'Secret' }], tokens: [TOKEN] },
    'ada/old-name': { commits: [], movedTo: 'ada/tool' },
    'ada/empty': { commits: [] },
  });
});
afterAll(() => github.close());

const verify = async (asked: Partial<PayloadOf<'github-verify-repo'>>) => {
  const requests = createGithubRequests({ pickFolder: async () => null, apiUrl: github.url });
  const payload = { source: 'remote', repoPath: '', repoUrl: '', token: '', ...asked } as const;
  return requests['github-verify-repo']?.(payload, { via: 'app' });
};

async function brief(settings: GithubSettings) {
  const lines: string[] = [];
  const log = (level: string, message: string) => lines.push(`${level}: ${message}`);
  const tellAll = async (changes: string[]) => changes.map(() => true);
  const text = await githubCheckForPost({ githubEnabled: true, ...settings }, log, tellAll, github.url);
  return { text, lines };
}

test.each([
  ['https://github.com/ada/tool.git'],
  ['https://github.com/ada/tool/tree/main?tab=readme'],
  ['github.com/ada/tool'],
  ['git@github.com:ada/tool.git'],
  [' ada/tool '],
  ['ada/old-name'],
])('%s is accepted as the address of the repository', async (repoUrl) => {
  expect(await verify({ repoUrl })).toEqual({ ok: true, sha: '3333333', private: false });
});

test.each([
  [''],
  ['ada'],
  ['https://gitlab.com/ada/tool'],
  ['https://github.com/ada'],
  ['ada/../../user'],
  ['ada/..'],
  ['a da/tool'],
])('%j is not a GitHub repository', async (repoUrl) => {
  expect(await verify({ repoUrl })).toEqual({ ok: false, error: 'Invalid GitHub URL.' });
});

test('errors of GitHub are shown with a way to solve them', async () => {
  const repoUrl = 'ada/secret';
  expect(await verify({ repoUrl, token: TOKEN })).toMatchObject({ ok: true });
  expect(await verify({ repoUrl })).toMatchObject({ ok: false, code: 'private_no_token' });
  expect(await verify({ repoUrl, token: 'ghp_other' })).toMatchObject({ code: 'not_found_with_token' });
  expect(await verify({ repoUrl, token: 'nonsense' })).toMatchObject({ code: 'bad_token' });
  github.status = 403;
  expect(await verify({ repoUrl, token: TOKEN })).toMatchObject({ code: 'forbidden' });
  github.status = 502;
  expect(await verify({ repoUrl, token: TOKEN })).toEqual({ ok: false, error: 'GitHub returned 502' });
  github.status = undefined;
  const unreachable = createGithubRequests({ pickFolder: async () => null, apiUrl: 'http://127.0.0.1:1' });
  const payload = { source: 'remote', repoPath: '', repoUrl, token: TOKEN } as const;
  expect(await unreachable['github-verify-repo']?.(payload, { via: 'app' })).toEqual({
    ok: false,
    error: expect.stringMatching(/^(?!.*ghp_).+/),
  });
});

test('a folder is recognised as a repository with or without commits, or as none', async () => {
  const twice = await verify({
    source: 'local',
    repoPath: createRepository(temporaryFolder(), 'One', 'Two'),
  });
  expect(twice).toEqual({ ok: true, sha: expect.stringMatching(/^[0-9a-f]{40}$/), count: 2 });
  expect(await verify({ source: 'local', repoPath: createRepository(temporaryFolder()) })).toEqual({
    ok: true,
    sha: '',
    count: 0,
  });
  const folder = temporaryFolder();
  mkdirSync(join(folder, '--version'));
  for (const repoPath of [folder, join(folder, '--version'), '/nowhere', '', '.', '--help']) {
    expect(await verify({ source: 'local', repoPath })).toEqual({
      ok: false,
      error: 'Not a valid git repo.',
    });
  }
});

test('commits come newest first, without merges, from either source', async () => {
  const remote = { githubSource: 'remote', githubRepoUrl: 'ada/tool' } as const;
  expect(await getRecentCommits(remote, 2, github.url)).toEqual([
    { sha: sha(3), message: 'Add dark mode', details: 'Long story', author: 'Ada' },
    { sha: sha(1), message: 'Fix login', author: 'Ada' },
  ]);
  expect(await getRecentCommits({ ...remote, githubRepoUrl: 'ada/empty' }, 2, github.url)).toEqual([]);

  const githubRepoPath = createRepository(temporaryFolder(), 'First', 'Second line one\nline two', 'Third ü');
  const commits = await getRecentCommits({ githubRepoPath }, 2);
  expect(commits.map(({ message, author }) => `${author}: ${message}`)).toEqual([
    'Ada: Third ü',
    'Ada: Second line one',
  ]);
  expect(await getRecentCommits({ githubRepoPath: createRepository(temporaryFolder()) }, 2)).toEqual([]);
  await expect(getRecentCommits({ githubRepoUrl: 'ada/tool' }, 2)).rejects.toThrow('No folder');
});

test('a post is about the newest commits and the release among them', async () => {
  const old = Array.from({ length: 9 }, (_, n) => `Commit ${n}`);
  const tagged = await brief({
    githubRepoPath: createRepository(temporaryFolder(), 'tag', ...old, 'tag: v1.2 Faster start', 'Last'),
  });
  expect(tagged.lines).toEqual([
    'info: Checking GitHub for recent commits...',
    'info: Found 10 new commits + release v1.2 — generating GitHub post',
  ]);
  expect(tagged.text?.split('\n')).toEqual([
    'New release tag: v1.2 — Faster start',
    'Commit: Last',
    ...old
      .toReversed()
      .slice(0, 7)
      .map((message) => `Commit: ${message}`),
  ]);

  const outdated = await brief({
    githubRepoPath: createRepository(temporaryFolder(), 'One', 'tag: v0', ...old, 'Last'),
  });
  expect(outdated.lines[1]).toBe('info: Found 10 new commits — generating GitHub post');
  const single = await brief({ githubRepoPath: createRepository(temporaryFolder(), 'Only one', 'tag: v0') });
  expect(single.lines[1]).toBe('info: Found 1 new commit + release v0 — generating GitHub post');
  expect(single.text).toBe('New release tag: v0\nCommit: Only one');
  const merged = await brief({
    githubRepoPath: createRepository(temporaryFolder(), 'One', 'merge', 'tag: v2'),
  });
  expect(merged.text).toBe('New release tag: v2\nCommit: On the side\nCommit: One');
  const remote = await brief({ githubSource: 'remote', githubRepoUrl: 'ada/tool' });
  expect(remote.text).toBe('Commit: Add dark mode\nCommit: Fix login');
});

test('if there is nothing new in the repository, the post is about a topic', async () => {
  expect(await brief({ githubRepoPath: createRepository(temporaryFolder()) })).toEqual({
    text: null,
    lines: [
      'info: Checking GitHub for recent commits...',
      'info: No new commits found — generating topic post',
    ],
  });
  const { text, lines } = await brief({ githubRepoUrl: 'ada/tool' });
  expect([text, lines[1]]).toEqual([
    null,
    'warn: GitHub check failed: No folder of a git repository is set. — generating topic post',
  ]);
  const off = { text: null, lines: [] };
  expect(await brief({ githubEnabled: false, githubRepoPath: '/somewhere' })).toEqual(off);
  expect(await brief({ githubRepoPath: '' })).toEqual(off);
});

const linked = { onboardingComplete: true, githubEnabled: true, githubRepoPath: '/tool' } as Agent;

test.each<[string, Agent | undefined, Agent, boolean]>([
  ['an agent that is set up', { ...linked, onboardingComplete: false }, linked, true],
  ['a set-up that goes on', undefined, { ...linked, onboardingComplete: false }, false],
  ['another setting', linked, { ...linked, topics: ['pots'] }, false],
  ['another folder', linked, { ...linked, githubRepoPath: '/other' }, true],
  ['no repository any more', linked, { ...linked, githubEnabled: false }, false],
])('%s decides from when on commits are news', (_, before, after, isNew) => {
  expect(linkedSince(before, after, 7)).toEqual(isNew ? { githubSince: 7 } : {});
});

test('a single commit can name its release', () => {
  const commit = { message: 'Fix login' };
  expect(formatSingleCommit(commit)).toBe('Commit: Fix login');
  expect(formatSingleCommit(commit, { name: 'v1', message: '', sha: '' })).toBe(
    'New release tag: v1\nCommit: Fix login',
  );
});

test('the explanation of a commit is used, its signature is not', async () => {
  const whole =
    'Stop reminders\n\nThey went on: after an answer.\n\nSo we read them.\n\nSigned-off-by: Otto <otto@b>';
  const githubRepoPath = createRepository(temporaryFolder(), whole, 'Short');
  const [short, long] = await getRecentCommits({ githubRepoPath }, 2);
  expect([short, long].map((commit) => formatSingleCommit(commit))).toEqual([
    'Commit: Short',
    'Commit: Stop reminders\nThey went on: after an answer.\n\nSo we read them.',
  ]);
});

test('commands in the configuration of a repository are not executed', async () => {
  const folder = createRepository(temporaryFolder(), 'One', 'Two');
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, ...args], { encoding: 'utf8' }).trim();
  const first = git('rev-parse', 'HEAD~1');
  const ran = join(folder, 'ran');
  const settings = {
    'core.repositoryformatversion': '1',
    'extensions.partialClone': 'origin',
    'remote.origin.url': folder,
    'remote.origin.uploadpack': `touch '${ran}'; git-upload-pack`,
  };
  for (const [name, value] of Object.entries(settings)) git('config', name, value);
  // Git would run that command to fetch a missing object.
  rmSync(join(folder, '.git/objects', first.slice(0, 2), first.slice(2)));
  await verify({ source: 'local', repoPath: folder });
  await brief({ githubRepoPath: folder });
  expect(existsSync(ran)).toBe(false);
});

const partsInThread = inThread(
  new URL('../../src/generation/github/commit.ts', import.meta.url),
  messageParts,
);

test('a commit message with a strange last line does not keep the application busy', ENDS, async () => {
  const details = `I-${'C-'.repeat(40)}`;
  expect(await partsInThread(`Fix login\n\n${details}`)).toEqual({
    message: 'Fix login',
    details,
  });
});

test('the user chooses a folder', async () => {
  const titles: string[] = [];
  const browse = (chosen: string | null) =>
    createGithubRequests({
      async pickFolder(title) {
        titles.push(title);
        return chosen;
      },
    })['github-browse-repo']?.(undefined, { via: 'app' });
  expect([await browse('/home/ada/tool'), await browse(null)]).toEqual([
    { ok: true, path: '/home/ada/tool' },
    { ok: false },
  ]);
  expect(titles[0]).toBe('Select your local git repo folder');
});

// Topics for posts from the user's software: recent commits and releases, from a folder on this computer or
// from GitHub.

import type { Agent, Handlers, LogLevel } from '../../shared/shared.ts';
import { messageOf } from '../../shared/shared.ts';
import { hasSecurityThreat } from '../screens/screens.ts';
import type { Commit } from './commit.ts';
import { localCommits, newestTag, type Tag, verifyLocal } from './local.ts';
import { remoteCommits, verifyRemote } from './remote.ts';

/** Settings about a repository. Agents, runs and the set-up share them. */
export type GithubSettings = Pick<
  Agent,
  'githubEnabled' | 'githubSource' | 'githubRepoPath' | 'githubRepoUrl' | 'githubToken' | 'githubSince'
>;

/** Whether the user wants posts about a repository and has entered one. */
export function hasRepository({ githubEnabled, githubRepoPath, githubRepoUrl }: GithubSettings): boolean {
  return githubEnabled === true && Boolean(githubRepoPath || githubRepoUrl);
}

/** What to store when an agent is changed: the time, if it is linked to another repository now. */
export function linkedSince(
  before: Agent | undefined,
  after: Agent,
  now = Date.now(),
): Pick<Agent, 'githubSince'> {
  const linked = repositoryOf(after);
  return linked && linked !== repositoryOf(before) ? { githubSince: now } : {};
}

/** Empty while the agent is being set up. */
function repositoryOf(agent: Agent | undefined): string {
  if (!agent?.onboardingComplete || !hasRepository(agent)) return '';
  const { githubSource, githubRepoPath = '', githubRepoUrl = '' } = agent;
  return githubSource === 'remote' ? githubRepoUrl : githubRepoPath;
}

const NEW_COMMITS = 10;
const COMMITS_IN_BRIEF = 8;

/**
 * Up to `count` commits, newest first, without merges. Commits with instructions for the model are left out,
 * since other people can contribute too. Throws when the repository cannot be read.
 */
export async function getRecentCommits(
  settings: GithubSettings,
  count: number,
  apiUrl?: string,
): Promise<Commit[]> {
  const { githubSource, githubRepoPath = '', githubRepoUrl = '', githubToken = '' } = settings;
  const commits =
    githubSource === 'remote'
      ? await remoteCommits(githubRepoUrl, githubToken, count, apiUrl)
      : await localCommits(githubRepoPath, count);
  return commits.filter(({ message, details = '' }) => !hasSecurityThreat(`${message}\n${details}`));
}

/** A commit as the topic of a post, with its release. */
export function formatSingleCommit(
  { message, details }: Pick<Commit, 'message' | 'details'>,
  tag?: Tag | null,
): string {
  return [tag && releaseLine(tag), `Commit: ${message}`, details].filter(Boolean).join('\n');
}

/**
 * The latest commits that the public may hear of, as the topic of one post; null when there are none. Logs the
 * result and never throws.
 */
export async function githubCheckForPost(
  settings: GithubSettings,
  log: (level: LogLevel, message: string) => void,
  mayTell: (changes: string[]) => Promise<(boolean | undefined)[]>,
  apiUrl?: string,
): Promise<string | null> {
  if (!hasRepository(settings)) return null;
  const { githubSource, githubRepoPath } = settings;
  log('info', 'Checking GitHub for recent commits...');
  try {
    const commits = await getRecentCommits(settings, NEW_COMMITS, apiUrl);
    if (commits.length === 0) {
      log('info', 'No new commits found — generating topic post');
      return null;
    }
    const tag = githubSource === 'remote' ? null : await newestTag(githubRepoPath ?? '');
    const release = commits.some(({ sha }) => sha === tag?.sha) ? tag : null;
    const found = `${commits.length} new commit${commits.length > 1 ? 's' : ''}`;
    log('info', `Found ${found}${release ? ` + release ${release.name}` : ''} — generating GitHub post`);
    const latest = commits.slice(0, COMMITS_IN_BRIEF);
    const lines = latest.map(({ message }) => formatSingleCommit({ message }));
    const whole = latest.map((commit) => formatSingleCommit(commit));
    if (release) {
      lines.unshift(releaseLine(release));
      whole.unshift(releaseLine(release));
    }
    const isPublic = await mayTell(whole);
    const told = lines.filter((_, index) => isPublic[index]);
    if (told.length === 0) log('info', 'None of them is for the public — generating topic post');
    return told.join('\n') || null;
  } catch (error) {
    log('warn', `GitHub check failed: ${messageOf(error)} — generating topic post`);
    return null;
  }
}

/** Requests of the pages to choose and check a repository. */
export function createGithubRequests(options: {
  /** Opens the system's dialog; null when nothing was chosen. */
  pickFolder(title: string): Promise<string | null>;
  apiUrl?: string;
}): Handlers {
  return {
    async 'github-browse-repo'() {
      const path = await options.pickFolder('Select your local git repo folder');
      return path ? { ok: true, path } : { ok: false };
    },
    'github-verify-repo': ({ source, repoPath, repoUrl, token }) =>
      source === 'local' ? verifyLocal(repoPath) : verifyRemote(repoUrl, token, options.apiUrl),
  };
}

function releaseLine({ name, message }: Tag): string {
  return `New release tag: ${name}${message && ` — ${message}`}`;
}

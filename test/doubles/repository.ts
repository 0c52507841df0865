// A Git repository with the user's software.

import { execFileSync } from 'node:child_process';

/**
 * Creates a repository in an empty folder. Each text is a commit, "tag: …" tags the previous one, and "merge"
 * adds a merge commit.
 */
export function createRepository(folder: string, ...steps: string[]): string {
  // Commits with the same second have no defined order.
  let seconds = 1_700_000_000;
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=Ada', '-c', 'user.email=a@b', ...args], {
      env: { ...process.env, GIT_COMMITTER_DATE: `${++seconds} +0000` },
    });
  git('init', '--quiet', '--initial-branch=main');
  git('config', 'log.showSignature', 'true');
  for (const step of steps) {
    const [, tag, message] = /^tag: (\S+) ?(.*)/.exec(step) ?? [];
    if (step === 'merge') {
      git('checkout', '--quiet', '-b', 'side');
      git('commit', '--quiet', '--allow-empty', '--message', 'On the side');
      git('checkout', '--quiet', 'main');
      git('merge', '--quiet', '--no-ff', '--message', 'Merge side', 'side');
    } else if (!tag) git('commit', '--quiet', '--allow-empty', '--message', step);
    else if (message) git('tag', '--annotate', tag, '--message', message);
    else git('tag', tag);
  }
  return folder;
}

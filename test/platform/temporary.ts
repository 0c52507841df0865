/*
 * Gives tests throwaway folders, deleted when the test that asked for one finishes, and executable
 * shell scripts that stand in for system programs.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

/**
 * Call it while a test is running, because the removal is registered with that test.
 */
export function temporaryFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

/** Creates a fake system program as a short shell script. */
export function writeProgram(folder: string, name: string, script: string): string {
  const path = join(folder, name);
  // The script sets its own PATH, so it still finds the usual tools when a test has pointed PATH
  // at an almost empty folder.
  writeFileSync(path, `#!/bin/sh\nPATH=/usr/bin:/bin\n${script}\n`);
  chmodSync(path, 0o755);
  return path;
}

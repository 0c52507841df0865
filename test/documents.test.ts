/*
 * Compares the names in backticks in two documents with the files and folders that exist. The
 * source folders are listed once when the module loads, and each document is then checked against
 * that list.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const ROOT = join(import.meta.dirname, '..');

/** Matches `engine/queue.ts`, `engine/` and `tokens.css`, but no command and no file of the user's data. */
const PATH = /^[\w.-]+(\/[\w.-]+)*(\/|\.(ts|mjs|css|grit))$/;
const USER_DATA = 'tarvo-ai/';

/**
 * Folders get a slash at the end, recognised by a name without an extension, so that a mention
 * like `engine/` can match.
 */
const SOURCES = ['src', 'test', 'scripts'].flatMap((folder) => [
  `/${folder}/`,
  ...readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map(
    (path) => `/${folder}/${path.replaceAll('\\', '/')}${/\.\w+$/.test(path) ? '' : '/'}`,
  ),
]);

test.each(['README.md', 'ARCHITECTURE.md'])('every file and folder that %s names exists', (document) => {
  // Code blocks are removed first, since their backticks would upset the pairing of those around
  // names.
  const text = readFileSync(join(ROOT, document), 'utf8').replace(/^ *```.*?^ *```/gms, '');
  const named = [...text.matchAll(/`([^`\n]+)`/g)].map(([, name]) => name).filter((name) => PATH.test(name));
  // The slash in front makes `queue.ts` match a whole name at any depth, but not the end of a
  // longer one.
  const missing = named.filter((name) => !SOURCES.some((path) => path.endsWith(`/${name}`)));
  expect(missing.filter((name) => name !== USER_DATA)).toEqual([]);
});

// Bundles the pages into build/pages: one script and one stylesheet a page, the fonts beside them. All have
// the same `page.html` with the content policy. Runs in some tens of milliseconds, so every start and
// every test run does it afresh when a source changed.

import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const sources = join(root, 'src/pages');

/** Tests bundle into a folder of their own, or other pages than the application's. */
export async function buildPages({ from = sources, out = join(root, 'build/pages') } = {}) {
  const pages = readdirSync(from).filter((name) => existsSync(join(from, name, 'page.ts')));
  if (pages.every((name) => isFresh(join(out, name, 'page.js')))) return out;
  // Before the scripts, whose age tells whether a page is complete.
  const frame = readFileSync(join(sources, 'page.html'));
  for (const name of pages) replace(join(out, name, 'index.html'), frame);
  const { outputFiles } = await build({
    entryPoints: pages.map((name) => ({ in: join(from, name, 'page.ts'), out: `${name}/page` })),
    outdir: out,
    bundle: true,
    // A file:// page may not load module scripts.
    format: 'iife',
    target: 'chrome130',
    minify: true,
    sourcemap: 'linked',
    loader: { '.woff2': 'file', '.svg': 'text', '.png': 'file' },
    assetNames: 'assets/[name]',
    logLevel: 'error',
    write: false,
  });
  for (const { path, contents } of outputFiles) replace(path, contents);
  return out;
}

/** At one stroke: another application that starts just now may be reading the file. */
function replace(path, contents) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(`${path}.${process.pid}`, contents);
  renameSync(`${path}.${process.pid}`, path);
}

function isFresh(target) {
  if (!existsSync(target)) return false;
  const built = statSync(target).mtimeMs;
  const newest = (dir) =>
    Math.max(
      statSync(dir).mtimeMs,
      ...readdirSync(dir, { withFileTypes: true }).map((entry) =>
        entry.isDirectory() ? newest(join(dir, entry.name)) : statSync(join(dir, entry.name)).mtimeMs,
      ),
    );
  return newest(sources) < built && newest(join(root, 'src/shared')) < built;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildPages();

// Bundles the pages into build/pages: one script and one stylesheet a page, the fonts beside them. All have
// the same `page.html` with the content policy. Runs in some tens of milliseconds, so every start and
// every test run does it afresh when a source changed.

import { cpSync, existsSync, mkdirSync, readdirSync, statSync } from 'node:fs';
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
  for (const name of pages) {
    mkdirSync(join(out, name), { recursive: true });
    cpSync(join(sources, 'page.html'), join(out, name, 'index.html'));
  }
  await build({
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
  });
  return out;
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

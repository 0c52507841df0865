// Bundles the pages into build/pages: one script and one stylesheet a page, the fonts beside them. All have
// the same `page.html` with the content policy. Runs in some tens of milliseconds, so every start and
// every test run does it afresh when a source changed.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { isFresh, replace } from './built.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const sources = join(root, 'src/pages');

/** Tests bundle into a folder of their own, or bundle other pages than the application's. */
export async function buildPages({ from = sources, out = join(root, 'build/pages') } = {}) {
  const pages = readdirSync(from).filter((name) => existsSync(join(from, name, 'page.ts')));
  const inputs = [sources, join(root, 'src/shared')];
  if (pages.every((name) => isFresh(join(out, name, 'page.js'), inputs))) return out;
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

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildPages();

// Bundles the main process into build/main, so that `npm start` reads one file in place of a thousand and has
// its window sooner. Tests and the sandbox run the sources as they stand.

import { readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { build } from 'esbuild';
import { isFresh, replace } from './built.mjs';
import { root } from './setup.mjs';

const folder = join(root, 'build/main');
/** The packages that every start needs. All others are loaded from where they stand, with their first use. */
const ALWAYS_NEEDED = /^(puppeteer-core|croner)$/;

/** Only when a source or a package has changed since. */
export async function buildMain() {
  const file = join(folder, 'main.js');
  if (isFresh(file, [join(root, 'src'), join(root, 'package-lock.json')])) return file;
  const { outputFiles } = await build({
    entryPoints: [join(root, 'src/shell/main.ts')],
    outdir: folder,
    bundle: true,
    format: 'esm',
    platform: 'node',
    target: 'node26',
    // For packages that were written before there were modules.
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);",
    },
    plugins: [{ name: 'places', setup: keepPlaces }],
    logLevel: 'error',
    write: false,
  });
  for (const { path, contents } of outputFiles) replace(path, contents);
  return file;
}

/** What a source loads from beside itself, such as a worker, is still found there. */
function keepPlaces(bundler) {
  bundler.onResolve({ filter: /^[^./]/ }, ({ path, importer, kind }) => {
    const isBundled = kind === 'entry-point' || importer.includes('node_modules') || ALWAYS_NEEDED.test(path);
    return isBundled ? undefined : { path, external: true };
  });
  bundler.onLoad({ filter: /\.ts$/ }, ({ path }) => {
    const source = relative(folder, path).replaceAll('\\', '/');
    const contents = readFileSync(path, 'utf8')
      .replaceAll('import.meta.url', `new URL(${JSON.stringify(source)}, import.meta.url).href`)
      .replaceAll('import.meta.dirname', `(import.meta.dirname + ${JSON.stringify(`/${dirname(source)}`)})`);
    return { contents, loader: 'ts' };
  });
}

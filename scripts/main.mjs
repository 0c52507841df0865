// Bundles the main process into build/main, so that `npm start` loads a few files instead of a thousand and
// opens its window sooner. Tests and the sandbox run the sources directly.

import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { build } from 'esbuild';
import { isFresh, replace } from './built.mjs';
import { root } from './setup.mjs';

const folder = join(root, 'build/main');
const MONTH = 30 * 24 * 3_600_000;
/** The packages that every start needs. All others are loaded from node_modules when they are first used. */
const ALWAYS_NEEDED = /^(puppeteer-core|croner|entities)$/;

/** Only when a source or a package has changed since. */
export async function buildMain() {
  const file = join(folder, 'main.js');
  if (isFresh(file, [join(root, 'src'), join(root, 'package-lock.json')])) return file;
  const { outputFiles } = await build({
    entryPoints: [join(root, 'src/shell/main.ts')],
    outdir: folder,
    bundle: true,
    // Splits the bundle: the code that opens the window loads first, the services while the window's browser
    // starts.
    splitting: true,
    format: 'esm',
    platform: 'node',
    target: 'node26',
    // Older packages call `require`, which modules do not have.
    banner: {
      js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);",
    },
    plugins: [
      { name: 'http', setup: requireHttp },
      { name: 'places', setup: keepPlaces },
    ],
    logLevel: 'error',
    write: false,
  });
  // The entry file imports all others, so it is written last.
  const files = outputFiles.toSorted((a, b) => Number(a.path === file) - Number(b.path === file));
  for (const { path, contents } of files) replace(path, contents);
  const names = files.map(({ path }) => basename(path));
  for (const name of readdirSync(folder)) if (!names.includes(name)) forget(join(folder, name));
  return file;
}

/**
 * Deletes an old part only after a month: an application that started before the change may still load it.
 */
function forget(path) {
  if (statSync(path).mtimeMs < Date.now() - MONTH) rmSync(path, { force: true });
}

/**
 * Keeps `import.meta.url` pointing to the source, so that files loaded relative to it, such as workers, are
 * still found.
 */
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

/**
 * Importing `http` reads every one of its exports, and one of them loads a whole second HTTP client, which
 * would delay the window. With `require`, an export is only read when it is used.
 */
function requireHttp(bundler) {
  bundler.onResolve({ filter: /^node:http$/ }, () => ({ path: 'http', namespace: 'required' }));
  bundler.onLoad({ filter: /./, namespace: 'required' }, () => ({
    contents: "module.exports = process.getBuiltinModule('node:http');",
  }));
}

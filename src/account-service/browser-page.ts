// Pages that the user sees in their own browser, in the application's look: one card, nothing loaded
// from anywhere.

import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { LoopbackAnswer } from '../platform/platform.ts';

export function browserPage(page: {
  title: string;
  /** Markup of the card below the word mark. Texts in it must be escaped with `asText`. */
  content: string;
  status?: number;
}): LoopbackAnswer {
  return {
    status: page.status,
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'content-security-policy':
        "default-src 'none'; style-src 'unsafe-inline'; font-src data:; img-src data:; base-uri 'none'; frame-ancestors 'none'",
    },
    body: `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${asText(page.title)}</title>
    <link rel="icon" href="data:image/svg+xml,${encodeURIComponent(LOGO)}">
    <style>${look()}</style>
  </head>
  <body>
    <main class="card">
      <p class="word-mark">${LOGO}Tarvo AI</p>${page.content}
    </main>
  </body>
</html>`,
  };
}

/** Escapes a value for text and for attributes in double quotes. */
export function asText(text: string): string {
  return text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);
}

const LOGO = `<svg xmlns="http://www.w3.org/2000/svg" width="40" height="40" viewBox="0 0 26 26" aria-hidden="true"><defs><linearGradient id="tile" x2="1" y2="1"><stop stop-color="#8f9cff"/><stop offset="1" stop-color="#6675f0"/></linearGradient></defs><rect width="26" height="26" rx="7" fill="url(#tile)"/><path d="M8.5 8.8h9M13 8.8v9" fill="none" stroke="#0d1022" stroke-width="2.6" stroke-linecap="round"/></svg>`;

let styles = '';

/** The kit's own style files, read once, so that these pages always look like the application. */
function look(): string {
  if (styles) return styles;
  const kit = ['tokens', 'base', 'controls', 'surfaces'].map((name) =>
    readFileSync(new URL(`../pages/kit/${name}.css`, import.meta.url), 'utf8'),
  );
  const font = import.meta.resolve('@fontsource-variable/inter/files/inter-latin-wght-normal.woff2');
  const bytes = readFileSync(fileURLToPath(font)).toString('base64');
  styles = `@font-face {
  font-family: "Inter Variable";
  font-weight: 100 900;
  src: url("data:font/woff2;base64,${bytes}");
}
${kit.join('\n')}
${readFileSync(new URL('browser-page.css', import.meta.url), 'utf8')}`;
  return styles;
}

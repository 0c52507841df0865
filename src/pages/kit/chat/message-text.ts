// Renders the little markup that models use in their answers: `code`, **bold** and line breaks. Everything
// else is shown unchanged.

import { html } from 'lit-html';

const MARKS = /`([^`]+)`|\*\*([^*]+)\*\*/g;

export function messageText(text: string): unknown[] {
  const parts: unknown[] = [];
  let at = 0;
  for (const { 0: marked, 1: code, 2: bold, index } of text.matchAll(MARKS)) {
    parts.push(text.slice(at, index), code ? html`<code>${code}</code>` : html`<b>${bold}</b>`);
    at = index + marked.length;
  }
  return [...parts, text.slice(at)];
}

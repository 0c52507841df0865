// Creates pages as text. Everything that people wrote is escaped automatically.

class Markup {
  readonly text: string;
  /**
   * Takes finished HTML and escapes nothing; the escaping happens in `write`.
   */
  constructor(text: string) {
    this.text = text;
  }
  /**
   * Lets a plain template string turn markup into text, as `page` does.
   */
  toString(): string {
    return this.text;
  }
}

/**
 * Only the type leaves this module, so others have to create markup with `html`.
 */
export type { Markup };

/**
 * Zero is written as "0", which is why conditions in templates compare a length with `> 0` first.
 */
type Part = Markup | string | number | boolean | null | undefined | Part[];

/** False, null and undefined add nothing. */
export function html(strings: TemplateStringsArray, ...parts: Part[]): Markup {
  return new Markup(String.raw({ raw: strings }, ...parts.map(write)));
}

function write(part: Part): string {
  // Joined without a separator, as the default would put commas between the elements.
  if (Array.isArray(part)) return part.map(write).join('');
  // Has to come before the escaping below, or nested tags would show up as text.
  if (part instanceof Markup) return part.text;
  if (part === false || part === null || part === undefined) return '';
  return String(part).replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

/** Paragraphs, lists, quotes, bold text and links, as the editor writes them. */
export function markdown(text: string): Markup[] {
  return text
    .split(/\n{2,}/)
    .filter(Boolean)
    .map((block) => {
      const lines = block.split('\n');
      const all = (mark: RegExp) => lines.every((line) => mark.test(line));
      const items = () => lines.map((line) => html`<li>${inline(line.replace(/^\S+ /, ''))}</li>`);
      if (all(/^- /)) return html`<ul>${items()}</ul>`;
      if (all(/^\d+\. /)) return html`<ol>${items()}</ol>`;
      if (all(/^> /)) return html`<blockquote>${lines.map((line) => inline(line.slice(2)))}</blockquote>`;
      return html`<p>${lines.map((line, at) => [at > 0 && html`<br>`, inline(line)])}</p>`;
    });
}

function inline(text: string): Markup[] {
  // The group in the pattern keeps the matches in the result: `a **b** c` becomes `a `, `**b**`
  // and ` c`.
  return text.split(/(\*\*[^*]+\*\*|https?:\/\/\S+)/).map((part) => {
    if (part.startsWith('**') && part.length > 4) return html`<strong>${part.slice(2, -2)}</strong>`;
    return /^https?:/.test(part) ? html`<a href="${part}" rel="nofollow">${part}</a>` : html`${part}`;
  });
}

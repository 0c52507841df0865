// A small rich-text editor. Every line is a paragraph, and Markdown is converted to formatting while it is
// typed.

const MARKS: [RegExp, string][] = [
  [/^[-*+]\s$/, 'insertUnorderedList'],
  [/^\d+[.)]\s$/, 'insertOrderedList'],
  [/^>\s$/, 'formatBlock'],
];

export function createEditor(): HTMLElement {
  const editor = document.createElement('div');
  editor.className = 'editor';
  editor.contentEditable = 'true';
  editor.setAttribute('role', 'textbox');
  editor.setAttribute('aria-label', 'Write a comment');
  editor.dataset.lexicalEditor = 'true';
  fill(editor, '');
  // Makes the browser start a paragraph, and not a `div`, when Enter is pressed; `format` and
  // `written` count on paragraphs.
  editor.addEventListener('focus', () => document.execCommand('defaultParagraphSeparator', false, 'p'));
  editor.addEventListener('input', (event) => {
    // Only typed text is converted. Pasted text arrives with another input type and keeps its
    // signs.
    if ((event as InputEvent).inputType === 'insertText') format(editor);
    // Deleting everything can remove the last paragraph too, so an empty one is put back.
    if (!editor.firstElementChild) fill(editor, '');
  });
  return editor;
}

export function fill(editor: HTMLElement, text: string): void {
  editor.replaceChildren(
    ...text.split('\n').map((line) => {
      const paragraph = document.createElement('p');
      // An empty paragraph needs a line break inside, or it would have no height and no place for
      // the cursor.
      paragraph.append(line || document.createElement('br'));
      return paragraph;
    }),
  );
}

/** The text as Markdown. */
export function written(editor: HTMLElement): string {
  // Goes down to the text nodes and joins what they hold. Bold text that is only blanks gets no
  // asterisks.
  const inline = (node: Node): string => {
    const text = [...node.childNodes].map(inline).join('') || (node instanceof Text ? node.data : '');
    return node instanceof Element && node.matches('b, strong') && text.trim() ? `**${text}**` : text;
  };
  // The browser puts lists, and everything after them, into the paragraph in which they began.
  const blocks = [...editor.children].flatMap((child) =>
    child.querySelector(':scope > :is(ul, ol)') ? [...child.children] : child,
  );
  const texts = blocks.map((block) => {
    const items = [...block.children].filter((child) => child.matches('li, p'));
    if (block.matches('ul')) return items.map((item) => `- ${inline(item)}`).join('\n');
    // Items are numbered from 1, whatever number was typed to start the list.
    if (block.matches('ol')) return items.map((item, at) => `${at + 1}. ${inline(item)}`).join('\n');
    return block.matches('blockquote') ? `> ${inline(block)}` : inline(block);
  });
  // Blocks are joined by an empty line and empty ones are dropped, so filling in `a`, an empty
  // line and `b` gives the same text back.
  return texts
    .filter((text) => text.trim())
    .join('\n\n')
    .replaceAll('\u00a0', ' ')
    .trim();
}

function format(editor: HTMLElement): void {
  // Within a shadow root the selection has to come from that root. Chromium offers this method
  // there, though it is not standard.
  const root = editor.getRootNode() as Document;
  const selection = root.getSelection() as Selection;
  const { anchorNode: text, anchorOffset: end } = selection;
  if (!(text instanceof Text)) return;
  const before = text.data.slice(0, end);
  // Deletes the given number of characters before the cursor.
  const take = (length: number) => {
    selection.setBaseAndExtent(text, end - length, text, end);
    document.execCommand('delete');
  };
  const [, command] = MARKS.find(([mark]) => mark.test(before)) ?? [];
  // Only a paragraph directly in the editor is converted, so `- ` typed inside a list item stays
  // text.
  if (command && text.parentElement?.matches('.editor > p')) {
    take(before.length);
    document.execCommand(command, false, 'blockquote');
  }
  // After `a **b**` the last five characters go, and `b` is inserted between two switches of bold,
  // so typing continues in normal weight.
  const bold = /\*\*([^*]+)\*\*$/.exec(before);
  if (bold) {
    take(bold[0].length);
    document.execCommand('bold');
    document.execCommand('insertText', false, bold[1]);
    document.execCommand('bold');
  }
}

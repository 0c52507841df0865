// A small editor like those of the big sites: it handles all input itself, stores the text, and draws each
// line again. Text that a script writes into its elements disappears with the next key.

export interface Editor {
  element: HTMLElement;
  text(): string;
  fill(text: string): void;
}

interface Trouble {
  /** Accepts only this many characters of a text that is inserted at once. */
  takesAtOnce?: number;
}

export function createEditor(label: string, onInput: () => void, { takesAtOnce }: Trouble = {}): Editor {
  const element = document.createElement('div');
  element.className = 'editor';
  element.contentEditable = 'true';
  element.spellcheck = false;
  element.setAttribute('role', 'textbox');
  element.setAttribute('aria-label', label);
  let text = '';

  function draw(caret?: number): void {
    element.replaceChildren(
      ...text.split('\n').map((line) => {
        const block = document.createElement('p');
        block.append(line || document.createElement('br'));
        return block;
      }),
    );
    element.dataset.empty = String(text === '');
    if (caret === undefined) return;
    const above = text.slice(0, caret).split('\n');
    const column = above[above.length - 1].length;
    const block = element.children[above.length - 1];
    selectionOf(element)?.collapse(column > 0 ? block.firstChild : block, column);
  }

  function offsetOf(node: Node, offset: number): number {
    if (node === element) {
      const before = [...element.children].slice(0, offset);
      return before.reduce((sum, { textContent }) => sum + (textContent ?? '').length + 1, 0);
    }
    const line = [...element.children].findIndex((block) => block.contains(node));
    return offsetOf(element, line) + (node instanceof Text ? offset : 0);
  }

  function insert(added: string, start: number, end: number): void {
    text = text.slice(0, start) + added + text.slice(end);
    draw(start + added.length);
    onInput();
  }

  element.addEventListener('beforeinput', (event) => {
    event.preventDefault();
    const [range] = event.getTargetRanges();
    if (!range) return;
    const start = Math.min(offsetOf(range.startContainer, range.startOffset), text.length);
    const end = Math.min(offsetOf(range.endContainer, range.endOffset), text.length);
    const isLine = /^insert(Paragraph|LineBreak)$/.test(event.inputType);
    // At the end of a name, Enter accepts a suggestion.
    if (isLine && /(^|\s)@\w+$/.test(text.slice(0, start))) return insert('_official ', start, start);
    const given = event.data ?? event.dataTransfer?.getData('text/plain') ?? '';
    // A line break is accepted only from its key.
    const typed = event.inputType === 'insertText' ? given.replaceAll('\n', ' ') : given;
    const taken = typed.length > 1 ? typed.slice(0, takesAtOnce) : typed;
    insert(isLine ? '\n' : taken, start, end);
  });
  draw();
  return {
    element,
    // Sites remove trailing spaces.
    text: () => text.replace(/ +$/gm, '').trim(),
    fill(filled) {
      text = filled;
      draw();
    },
  };
}

/** Shadow roots have their own selection. */
function selectionOf(element: Element): Selection | null {
  const root = element.getRootNode() as { getSelection?(): Selection | null };
  return root.getSelection?.() ?? getSelection();
}

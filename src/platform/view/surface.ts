// What draws a view over the window's page and takes the user's input for it. It runs in a world of its
// own, so that the page's scripts see none of it. The functions are sent as text: they use nothing
// from outside themselves.

import type { Area } from './placement.ts';

/** What the surface tells. Places are in pixels of the window's page, from the view's corner. */
export type SurfaceMessage =
  | {
      type: 'mouse';
      kind: 'mousePressed' | 'mouseReleased' | 'mouseMoved';
      x: number;
      y: number;
      button: number;
      buttons: number;
      clicks: number;
      modifiers: number;
    }
  | { type: 'wheel'; x: number; y: number; deltaX: number; deltaY: number; modifiers: number }
  | {
      type: 'key';
      kind: 'keyDown' | 'rawKeyDown' | 'keyUp';
      key: string;
      code: string;
      keyCode: number;
      modifiers: number;
      text?: string;
      repeat?: boolean;
    }
  | { type: 'text'; text: string }
  | { type: 'choice'; index: number }
  | { type: 'answer'; accepted: boolean; text?: string }
  | { type: 'visible'; visible: boolean }
  | { type: 'own-window'; open: boolean };

export interface ListOption {
  text: string;
  disabled: boolean;
  /** Label of its group. */
  group?: string;
}

/** A drop-down list that the view's page opened. */
export interface OpenList extends Area {
  options: ListOption[];
  selected: number;
}

export interface Question {
  kind: 'alert' | 'confirm' | 'prompt';
  text: string;
  value?: string;
}

export interface Look {
  /** Below the view a line leads to the browser's own window; null where there is no display for one. */
  hint: string | null;
  /** The view is to be found in that window now. */
  away: boolean;
}

/** What the main process calls, as the global `name` of the surface's world. */
export interface Surface {
  /** Size of the page, and the factor from its pixels to the screen's. */
  measure(): { width: number; height: number; ratio: number; left: number; top: number; visible: boolean };
  /** Answers the size that is left for the view; null takes everything off the page. */
  place(area: Area | null, look?: Look): { width: number; height: number };
  draw(jpeg: string): Promise<void>;
  setCursor(cursor: string): void;
  showList(list: OpenList | null): void;
  ask(question: Question | null): void;
}

export function surfaceScript(name: string, binding: string): string {
  return `(() => {
    if (window !== top || globalThis[${JSON.stringify(name)}]) return;
    const post = (message) => globalThis[${JSON.stringify(binding)}](JSON.stringify(message));
    const parts = (${buildParts})(${JSON.stringify(STYLE)});
    (${sendPointer})(parts, post);
    (${sendKeys})(parts, post);
    globalThis[${JSON.stringify(name)}] = (${buildSurface})(parts, post);
  })()`;
}

const STYLE = `
:host { all: initial; position: fixed; z-index: 1; display: none; font: 13px/1.5 'Inter Variable', system-ui, sans-serif; color: #eceef2; color-scheme: dark; }
:host([data-shown]) { display: flex; flex-direction: column; }
.stage { position: relative; flex: 1; min-height: 0; background: #181b21; }
canvas { position: absolute; inset: 0; width: 100%; height: 100%; outline: none; }
textarea { position: absolute; left: 0; top: 0; width: 1px; height: 1px; padding: 0; border: 0; opacity: 0; pointer-events: none; resize: none; }
button { font: inherit; color: inherit; height: 28px; padding: 0 12px; border: 1px solid #353b47; border-radius: 8px; background: #1f232b; cursor: pointer; white-space: nowrap; }
button:hover { background: #272c35; }
button:focus-visible, .list:focus-visible, input:focus-visible { outline: 2px solid #7c8cff; outline-offset: 1px; }
button.primary { background: #7c8cff; border-color: #7c8cff; color: #0d1022; font-weight: 600; }
.line { display: flex; align-items: center; gap: 12px; height: 28px; padding-left: 12px; background: #181b21; color: #a4abb8; font-size: 12px; }
.line span { flex: 1; min-width: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.line button { height: 24px; margin-right: 2px; border-color: transparent; background: none; color: inherit; }
.line button:hover { background: #272c35; color: #eceef2; }
.away { position: absolute; inset: 0; display: grid; place-content: center; justify-items: center; gap: 12px; background: #181b21; text-align: center; padding: 24px; }
.list { position: absolute; overflow: auto; box-sizing: border-box; max-height: 320px; margin: 0; padding: 4px; list-style: none; background: #1f232b; border: 1px solid #353b47; border-radius: 8px; box-shadow: 0 8px 24px #0008; outline: none; }
.list li { padding: 4px 10px; border-radius: 6px; white-space: nowrap; cursor: default; }
.list li[aria-selected=true] { background: #7c8cff; color: #0d1022; }
.list li[aria-disabled=true] { color: #7b8394; }
.list .group { color: #a4abb8; font-weight: 600; }
.question { position: absolute; inset: 0; display: grid; place-items: center; background: #0f1115b0; }
.question form { display: grid; gap: 12px; width: min(420px, 90%); box-sizing: border-box; padding: 16px; background: #181b21; border: 1px solid #272c35; border-radius: 12px; }
.question p { margin: 0; max-height: 240px; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; }
.question input { font: inherit; color: inherit; height: 32px; padding: 0 10px; border: 1px solid #353b47; border-radius: 8px; background: #13161b; }
.question div { display: flex; justify-content: flex-end; gap: 8px; }
[hidden] { display: none !important; }
`;

interface Parts {
  host: HTMLElement;
  root: ShadowRoot;
  stage: HTMLElement;
  canvas: HTMLCanvasElement;
  keys: HTMLTextAreaElement;
}

type Post = (message: SurfaceMessage) => void;

function buildParts(style: string): Parts {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  const sheet = document.createElement('style');
  sheet.textContent = style;
  const stage = document.createElement('div');
  stage.className = 'stage';
  const canvas = document.createElement('canvas');
  const keys = document.createElement('textarea');
  keys.setAttribute('aria-label', 'Browser page. Press F6 to leave it.');
  keys.autocapitalize = 'off';
  keys.spellcheck = false;
  stage.append(canvas, keys);
  root.append(sheet, stage);
  return { host, root, stage, canvas, keys };
}

function sendPointer({ canvas, keys }: Parts, post: Post): void {
  const modifiersOf = (event: MouseEvent) =>
    (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0);
  let lastMove: MouseEvent | null = null;

  const send = (kind: 'mousePressed' | 'mouseReleased' | 'mouseMoved', event: MouseEvent) => {
    const { left, top } = canvas.getBoundingClientRect();
    post({
      type: 'mouse',
      kind,
      x: event.clientX - left,
      y: event.clientY - top,
      button: kind === 'mouseMoved' ? -1 : event.button,
      buttons: event.buttons,
      clicks: event.detail,
      modifiers: modifiersOf(event),
    });
  };
  const flushMove = () => {
    if (lastMove) send('mouseMoved', lastMove);
    lastMove = null;
  };

  canvas.addEventListener('pointerdown', (event) => canvas.setPointerCapture(event.pointerId));
  canvas.addEventListener('mousemove', (event) => {
    if (!lastMove) requestAnimationFrame(flushMove);
    lastMove = event;
  });
  canvas.addEventListener('mousedown', (event) => {
    event.preventDefault();
    keys.focus({ preventScroll: true });
    flushMove();
    send('mousePressed', event);
  });
  canvas.addEventListener('mouseup', (event) => {
    flushMove();
    send('mouseReleased', event);
  });
  canvas.addEventListener('contextmenu', (event) => event.preventDefault());
  canvas.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault();
      const { left, top } = canvas.getBoundingClientRect();
      const { deltaX, deltaY, clientX, clientY } = event;
      post({
        type: 'wheel',
        x: clientX - left,
        y: clientY - top,
        deltaX,
        deltaY,
        modifiers: modifiersOf(event),
      });
    },
    { passive: false },
  );
}

/** Characters come from what the text field would insert, since only that knows the user's layout and input method. */
function sendKeys({ keys }: Parts, post: Post): void {
  const modifiersOf = (event: KeyboardEvent) =>
    (event.altKey ? 1 : 0) | (event.ctrlKey ? 2 : 0) | (event.metaKey ? 4 : 0) | (event.shiftKey ? 8 : 0);
  const held = new Map<string, KeyboardEvent>();
  let pressed: KeyboardEvent | null = null;

  const send = (kind: 'keyDown' | 'rawKeyDown' | 'keyUp', event: KeyboardEvent, text?: string) => {
    const { key, code, keyCode, repeat } = event;
    post({ type: 'key', kind, key: text ?? key, code, keyCode, modifiers: modifiersOf(event), text, repeat });
  };

  keys.addEventListener('keydown', (event) => {
    if (event.isComposing || event.keyCode === 229) return;
    if (event.key === 'F6') {
      event.preventDefault();
      keys.blur();
      return;
    }
    held.set(event.code, event);
    const chord = (event.ctrlKey || event.metaKey || event.altKey) && !event.getModifierState('AltGraph');
    pressed = event;
    if ((event.key.length === 1 && !chord) || event.key === 'Dead') return;
    event.preventDefault();
    if (event.key === 'Enter') send('keyDown', event, '\r');
    else send('rawKeyDown', event);
  });
  keys.addEventListener('keyup', (event) => {
    if (held.delete(event.code)) send('keyUp', event);
  });
  keys.addEventListener('beforeinput', (event) => {
    if (event.isComposing || event.inputType === 'insertCompositionText') return;
    event.preventDefault();
    if (!event.data) return;
    if (pressed && event.data.length === 1) send('keyDown', pressed, event.data);
    else post({ type: 'text', text: event.data });
  });
  keys.addEventListener('compositionend', (event) => {
    keys.value = '';
    if (event.data) post({ type: 'text', text: event.data });
  });
  keys.addEventListener('blur', () => {
    for (const event of held.values()) send('keyUp', event);
    held.clear();
  });
}

function buildSurface({ host, root, stage, canvas, keys }: Parts, post: Post): Surface {
  const element = <K extends keyof HTMLElementTagNameMap>(
    tag: K,
    className = '',
    text = '',
    ...children: Node[]
  ) => {
    const made = document.createElement(tag);
    made.className = className;
    made.textContent = text;
    made.append(...children);
    return made;
  };
  const button = (text: string, className: string, onClick: () => void) => {
    const made = element('button', className, text);
    made.type = 'button';
    made.addEventListener('click', onClick);
    return made;
  };
  const picture = canvas.getContext('2d', { alpha: false });

  const hint = element('span');
  const toWindow = button("Open in the browser's own window ↗", '', () =>
    post({ type: 'own-window', open: true }),
  );
  toWindow.title = 'For password managers, passkeys, permissions and whatever else does not work here';
  const line = element('div', 'line', '', hint, toWindow);
  const away = element(
    'div',
    'away',
    '',
    element('div', '', "This page is open in the browser's own window."),
    button('Bring it back here', 'primary', () => post({ type: 'own-window', open: false })),
  );
  stage.append(away);
  root.append(line);
  let list: HTMLElement | null = null;
  let question: HTMLElement | null = null;

  document.addEventListener('visibilitychange', () =>
    post({ type: 'visible', visible: document.visibilityState === 'visible' }),
  );

  const closeList = () => {
    const open = list;
    // Removing it takes the focus from it, which closes it as well.
    list = null;
    open?.remove();
  };
  const showList = (open: OpenList) => {
    const shown = element('ul', 'list');
    list = shown;
    shown.tabIndex = -1;
    shown.setAttribute('role', 'listbox');
    let marked = open.selected;
    let group: string | undefined;
    const rows = open.options.map((option, index) => {
      if (option.group !== group && option.group) shown.append(element('li', 'group', option.group));
      group = option.group;
      const row = element('li', '', option.text);
      row.setAttribute('role', 'option');
      row.ariaDisabled = String(option.disabled);
      if (!option.disabled) row.addEventListener('mousemove', () => mark(index));
      row.addEventListener('click', () => choose(index));
      shown.append(row);
      return row;
    });
    const mark = (index: number) => {
      rows[marked]?.removeAttribute('aria-selected');
      marked = index;
      rows[marked]?.setAttribute('aria-selected', 'true');
      rows[marked]?.scrollIntoView({ block: 'nearest' });
    };
    const close = () => {
      closeList();
      keys.focus({ preventScroll: true });
    };
    const choose = (index: number) => {
      if (!open.options[index] || open.options[index].disabled) return;
      close();
      post({ type: 'choice', index });
    };
    const step = (from: number, by: number) => {
      let index = from + by;
      while (open.options[index]?.disabled) index += by;
      if (open.options[index]) mark(index);
    };
    shown.addEventListener('keydown', (event) => {
      event.preventDefault();
      const { key } = event;
      if (key === 'ArrowDown') step(marked, 1);
      else if (key === 'ArrowUp') step(marked, -1);
      else if (key === 'Home') step(-1, 1);
      else if (key === 'End') step(rows.length, -1);
      else if (key === 'Enter' || key === ' ' || key === 'Tab') choose(marked);
      else if (key === 'Escape') close();
      else if (key.length === 1) {
        const starts = ({ text, disabled }: ListOption) =>
          !disabled && text.trim().toLowerCase().startsWith(key.toLowerCase());
        const next = open.options.findIndex((option, index) => index > marked && starts(option));
        const found = next >= 0 ? next : open.options.findIndex(starts);
        if (found >= 0) mark(found);
      }
    });
    shown.addEventListener('focusout', closeList);
    stage.append(shown);
    const { clientWidth, clientHeight } = stage;
    shown.style.minWidth = `${open.width}px`;
    shown.style.maxWidth = `${clientWidth}px`;
    shown.style.left = `${Math.max(0, Math.min(open.x, clientWidth - shown.offsetWidth))}px`;
    const below = open.y + open.height;
    const fitsBelow = below + shown.offsetHeight <= clientHeight;
    shown.style.top = `${Math.max(0, fitsBelow ? below : open.y - shown.offsetHeight)}px`;
    shown.focus({ preventScroll: true });
    mark(open.selected);
  };

  const ask = ({ kind, text, value }: Question) => {
    const field = element('input');
    field.value = value ?? '';
    field.hidden = kind !== 'prompt';
    field.setAttribute('aria-label', text);
    const answer = (accepted: boolean) => {
      question?.remove();
      question = null;
      post({ type: 'answer', accepted, text: field.value });
      keys.focus({ preventScroll: true });
    };
    const ok = element('button', 'primary', 'OK');
    const cancel = button('Cancel', '', () => answer(false));
    cancel.hidden = kind === 'alert';
    const form = element('form', '', '', element('p', '', text), field, element('div', '', '', cancel, ok));
    form.addEventListener('submit', (event) => {
      event.preventDefault();
      answer(true);
    });
    form.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      answer(kind === 'alert');
    });
    question = element('div', 'question', '', form);
    question.setAttribute('role', 'dialog');
    stage.append(question);
    (kind === 'prompt' ? field : ok).focus();
    field.select();
  };

  return {
    measure: () => ({
      width: innerWidth,
      height: innerHeight,
      ratio: devicePixelRatio,
      left: screenX,
      top: screenY,
      visible: document.visibilityState === 'visible',
    }),
    place(area, look) {
      if (!area) {
        closeList();
        keys.blur();
        host.removeAttribute('data-shown');
        picture?.clearRect(0, 0, canvas.width, canvas.height);
        return { width: 0, height: 0 };
      }
      line.hidden = typeof look?.hint !== 'string';
      hint.textContent = look?.hint ?? '';
      hint.title = look?.hint ?? '';
      away.hidden = !look?.away;
      toWindow.disabled = look?.away ?? false;
      if (!host.isConnected) document.documentElement.append(host);
      host.setAttribute('data-shown', '');
      const { style } = host;
      style.left = `${area.x}px`;
      style.top = `${area.y}px`;
      style.width = `${area.width}px`;
      style.height = `${area.height}px`;
      return { width: stage.clientWidth, height: stage.clientHeight };
    },
    async draw(jpeg) {
      const bytes = (
        Uint8Array as unknown as { fromBase64(text: string): Uint8Array<ArrayBuffer> }
      ).fromBase64(jpeg);
      const image = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
      if (canvas.width !== image.width) canvas.width = image.width;
      if (canvas.height !== image.height) canvas.height = image.height;
      picture?.drawImage(image, 0, 0);
      image.close();
    },
    setCursor(cursor) {
      canvas.style.cursor = cursor;
    },
    showList(open) {
      closeList();
      if (open) showList(open);
    },
    ask(asked) {
      question?.remove();
      question = null;
      if (asked) ask(asked);
    },
  };
}

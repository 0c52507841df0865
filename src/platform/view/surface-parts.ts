// The elements of the surface, and the messages between it and the main process. See surface.ts.

import type { Area } from './placement.ts';

/** Messages from the surface. Positions are in pixels of the window's page, from the view's corner. */
export type SurfaceMessage =
  | {
      type: 'mouse';
      /**
       * While an agent is working, only `mousePressed` makes the notice appear; moves and releases
       * are dropped silently. Otherwise `mouseMoved` also triggers the question which pointer the
       * page wants.
       */
      kind: 'mousePressed' | 'mouseReleased' | 'mouseMoved';
      x: number;
      y: number;
      /**
       * A press with 0 looks for a drop-down list or picker at that position, and a press with 2
       * reports that a menu is missing.
       */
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
  | { type: 'own-window'; open: boolean }
  | { type: 'back' }
  | { type: 'reload' };

export interface ListOption {
  text: string;
  disabled: boolean;
  /** The label of the option's group. */
  group?: string;
}

/** An open drop-down list of the view's page. */
export interface OpenList extends Area {
  /**
   * The inherited position and size are divided by the view's factor before they arrive here,
   * since the page measures in its own pixels. At a factor of 1.5, a list 300 wide becomes 200
   * wide.
   */
  options: ListOption[];
  selected: number;
}

/**
 * Answered with an `answer` message, whose text is passed on only if `accepted` is true. If the
 * dialog closes in another way, `ask` is called with null instead of a question.
 */
export interface Question {
  kind: 'alert' | 'confirm' | 'prompt';
  /** The site that shows the dialog; empty for a page without one. */
  site: string;
  text: string;
  value?: string;
}

/**
 * Built once and then shared by the functions for pointer, keys, overlays and the surface itself,
 * so they all change the same elements. The two helper functions are included because those
 * functions are sent as text and cannot import them.
 */
export interface Parts {
  /**
   * Not part of the document until `place` is first called with an area.
   */
  host: HTMLElement;
  root: ShadowRoot;
  /**
   * Its inner size is what `place` returns, so the line below it is already subtracted: a host 600
   * pixels high leaves 572 with the line and 600 without it.
   */
  stage: HTMLElement;
  /**
   * Its bitmap is in pixels of the screen, its style in those of the window's page: at a ratio of
   * 2, a picture 1600 wide is shown 800 wide.
   */
  canvas: HTMLCanvasElement;
  /** The field that has the focus while the view has it. */
  keys: HTMLTextAreaElement;
  element<K extends keyof HTMLElementTagNameMap>(
    tag: K,
    className?: string,
    text?: string,
    ...children: Node[]
  ): HTMLElementTagNameMap[K];
  button(text: string, className: string, onClick: () => void): HTMLButtonElement;
}

export type Post = (message: SurfaceMessage) => void;

/**
 * Passed to `buildParts` as an argument, since that function cannot reach this constant once it
 * runs in the window. The last rule needs `!important`: the `display` of `.line` or `.instead`
 * would otherwise override the `hidden` attribute.
 */
export const STYLE = `
:host { all: initial; position: fixed; z-index: 1; display: none; font: 13px/1.5 'Inter Variable', system-ui, sans-serif; color: #eceef2; color-scheme: dark; }
:host([data-shown]) { display: flex; flex-direction: column; }
:host([data-rests]) { filter: brightness(.45); pointer-events: none; }
.stage { position: relative; flex: 1; min-height: 0; overflow: hidden; background: #181b21; }
canvas { position: absolute; inset: 0; width: 100%; height: 100%; outline: none; }
textarea { position: absolute; left: 0; top: 0; width: 1px; height: 1px; padding: 0; border: 0; opacity: 0; pointer-events: none; resize: none; }
.by-key::before { content: ''; position: absolute; inset: 0; z-index: 1; border: 2px solid #7c8cff; pointer-events: none; }
.by-key::after { content: 'F6 leaves this page'; position: absolute; bottom: 12px; left: 12px; z-index: 1; padding: 4px 10px; border: 1px solid #353b47; border-radius: 6px; background: #282d37; pointer-events: none; }
.notice { position: absolute; top: 12px; left: 50%; z-index: 1; translate: -50%; width: max-content; max-width: 90%; box-sizing: border-box; padding: 4px 10px; border: 1px solid #353b47; border-radius: 6px; background: #282d37; pointer-events: none; }
button { font: inherit; color: inherit; height: 28px; padding: 0 12px; border: 1px solid #353b47; border-radius: 8px; background: #1f232b; cursor: pointer; white-space: nowrap; }
button:hover { background: #272c35; }
button:focus-visible, .list:focus-visible, input:focus-visible { outline: 2px solid #7c8cff; outline-offset: 1px; }
button.primary { background: #7c8cff; border-color: #7c8cff; color: #0d1022; font-weight: 600; }
.line { display: flex; align-items: center; gap: 12px; height: 28px; padding-left: 12px; background: #181b21; color: #a4abb8; font-size: 12px; }
.line span { flex: 1; min-width: 0; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
.line button { height: 24px; margin-right: 2px; border-color: transparent; background: none; color: inherit; }
.line button:disabled { opacity: .4; cursor: default; }
.line button:hover:enabled { background: #272c35; color: #eceef2; }
.instead { position: absolute; inset: 0; display: grid; place-content: center; justify-items: center; gap: 12px; background: #181b21; text-align: center; padding: 24px; }
.list { position: absolute; overflow: auto; box-sizing: border-box; max-height: 320px; margin: 0; padding: 4px; list-style: none; background: #1f232b; border: 1px solid #353b47; border-radius: 8px; box-shadow: 0 8px 24px #0008; outline: none; }
.list li { padding: 4px 10px; border-radius: 6px; white-space: nowrap; cursor: default; }
.list li[aria-selected=true] { background: #7c8cff; color: #0d1022; }
.list li[aria-disabled=true] { color: #7b8394; }
.list .group { color: #a4abb8; font-weight: 600; }
.question { position: absolute; inset: 0; display: grid; place-items: center; background: #0f1115b0; }
.question form { display: grid; gap: 12px; width: min(420px, 90%); box-sizing: border-box; padding: 16px; background: #181b21; border: 1px solid #272c35; border-radius: 12px; }
.question b { overflow-wrap: anywhere; }
.question p { margin: 0; max-height: 240px; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; }
.question input { font: inherit; color: inherit; height: 32px; padding: 0 10px; border: 1px solid #353b47; border-radius: 8px; background: #13161b; }
.question div { display: flex; justify-content: flex-end; gap: 8px; }
[hidden] { display: none !important; }
`;

/**
 * Runs from its own source text, so it may use only its parameter, its local names and what the
 * browser provides.
 */
export function buildParts(style: string): Parts {
  const element = <K extends keyof HTMLElementTagNameMap>(
    tag: K,
    className = '',
    text = '',
    ...children: Node[]
  ) => {
    const made = document.createElement(tag);
    made.className = className;
    // Must come before the children are added, because setting the text removes all existing
    // content.
    made.textContent = text;
    made.append(...children);
    return made;
  };
  const button = (text: string, className: string, onClick: () => void) => {
    const made = element('button', className, text);
    // Without this, a button inside a form would submit it when clicked.
    made.type = 'button';
    made.addEventListener('click', onClick);
    return made;
  };
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  // The window's page would interpret letters typed here as shortcuts, since it cannot see the field.
  for (const type of ['keydown', 'keyup']) root.addEventListener(type, (event) => event.stopPropagation());
  const sheet = document.createElement('style');
  sheet.textContent = style;
  const stage = document.createElement('div');
  stage.className = 'stage';
  const canvas = document.createElement('canvas');
  const keys = document.createElement('textarea');
  keys.setAttribute('aria-label', 'Browser page. Press F6 to leave it.');
  keys.autocapitalize = 'off';
  keys.spellcheck = false;
  // For keyboard users: shows that the view has the focus, and how to leave it. In a corner, since the fields of
  // a login are in the middle.
  keys.addEventListener('focus', () => stage.classList.add('by-key'));
  // `place` also takes the focus away when the view is removed or rests, which ends the marking
  // too.
  keys.addEventListener('blur', () => stage.classList.remove('by-key'));
  // The notice and the replacement messages are appended later, and therefore lie above the
  // canvas.
  stage.append(canvas, keys);
  root.append(sheet, stage);
  return { host, root, stage, canvas, keys, element, button };
}

// The editor for posts and replies. Several can be open at once, and some accept only part of the text.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Editor, fillEditor as fill, focusEditor, readEditor } from '../editor.ts';
import { plainCharacters, pressShortcut } from '../keyboard.ts';
import { SendError } from '../outgoing.ts';
import { type Dom, findElement } from '../page-functions.ts';
import { waitFor } from '../polling.ts';

export const EDITORS =
  'div[data-lexical-editor="true"][contenteditable="true"], div[contenteditable="true"][role="textbox"]';
const CONFIRM_MS = 15_000;

/**
 * The editor that contains a text. If there is none: the focused one, then one in a dialog, then the last
 * one.
 */
export async function findActiveEditor(page: Page): Promise<Editor> {
  const editor = await waitFor(() => findElement(page, pickEditor, EDITORS), { ms: 15_000 });
  if (!editor) throw new SendError('Lexical editor not found', 'no-composer');
  return editor;
}

/** Replaces the content of the editor. */
export async function fillEditor(page: Page, editor: Editor, wanted: string): Promise<void> {
  if (!(await fill(page, editor, plainCharacters(wanted, { dashes: true })))) {
    throw new SendError('Threads reply editor did not accept the generated text', 'not-inserted');
  }
  await pause(600);
}

/**
 * Clicks the editor's "Post" button. With `onlyLook`, it only checks whether the button can be clicked. The
 * button is `dead` when the text is too long.
 */
export function pressPost(editor: Editor, { onlyLook = false } = {}): Promise<'live' | 'dead' | 'none'> {
  return editor.evaluate((element, onlyLook) => {
    const named = (root: Element) =>
      [...root.querySelectorAll<HTMLElement>('div[role="button"], button')].filter((control) =>
        [control.getAttribute('aria-label'), control.textContent].some((name) => name?.trim() === 'Post'),
      );
    let panel: Element | null = element.closest('[role="dialog"]');
    if (!panel) {
      panel = element.parentElement;
      for (let steps = 0; steps < 10 && panel && named(panel).length === 0; steps++) {
        panel = panel.parentElement;
      }
    }
    const isOff = (control: HTMLElement) => control.ariaDisabled === 'true' || control.matches(':disabled');
    const controls = panel ? named(panel) : [];
    const control = controls.find((one) => !isOff(one));
    if (!onlyLook) control?.click();
    return control ? 'live' : controls.length > 0 ? 'dead' : 'none';
  }, onlyLook);
}

/** Like `pressPost`, but tries other ways when there is no such button. */
export async function submitSomehow(page: Page, editor: Editor): Promise<void> {
  if ((await pressPost(editor)) === 'live') return;
  const control = await findElement(page, (dom) => dom.find('div.xc26acl'));
  if (control) {
    await control.evaluate((element) => (element as HTMLElement).click());
    await control.dispose();
    return;
  }
  if (!(await focusEditor(editor))) return;
  await pause(200);
  await pressShortcut(page, 'Enter');
}

/** Whether the editor is empty or gone, which shows that the site has accepted the text. */
export async function isTaken(editor: Editor): Promise<boolean> {
  const taken = await waitFor(async () => !(await readEditor(editor)), { ms: CONFIRM_MS, everyMs: 250 });
  return taken === true;
}

function pickEditor(dom: Dom, selector: string): HTMLElement | null {
  const editors = dom.findAll(selector);
  const focused = dom.focused();
  return (
    editors.find((editor) => dom.textOf(editor) !== '') ??
    editors.find((editor) => editor.contains(focused)) ??
    editors.find((editor) => editor.closest('[role="dialog"]')) ??
    editors.at(-1) ??
    null
  );
}

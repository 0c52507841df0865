// The editors of the big sites: they take every input themselves, and some of them only a part of it, or only
// one kind. An editor is filled and looked at again until it holds the whole text and nothing else.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { deleteFocusedText, insertText, lettersOf } from './keyboard.ts';

export type Editor = ElementHandle<Element>;

/** All at once, like an input method; key by key; or as if pasted, without the user's clipboard. */
export type WritingWay = 'insert' | 'type' | 'paste';

/** Replaces the editor's content. False when the editor does not hold the whole text in the end. */
export async function fillEditor(
  page: Page,
  editor: Editor,
  text: string,
  ways: WritingWay[] = ['insert', 'type', 'paste'],
): Promise<boolean> {
  await editor.evaluate((element) => (element as HTMLElement).click());
  await pause(500);
  const isPlain = await editor.evaluate((element) => element instanceof HTMLTextAreaElement);
  const write = {
    // In plain text fields the key for a line break often sends.
    insert: () => (isPlain ? page.keyboard.sendCharacter(text) : insertText(page, text)),
    type: () => page.keyboard.type(text, { delay: 15 }),
    paste: () => editor.evaluate(paste, text),
  };
  for (const way of ways) {
    await emptyEditor(page, editor);
    await write[way]().catch(() => {});
    await pause(300);
    const written = await readEditor(editor);
    if (written && lettersOf(written) === lettersOf(text)) return true;
  }
  return false;
}

export async function emptyEditor(page: Page, editor: Editor): Promise<void> {
  await editor.evaluate((element) => (element as HTMLElement).focus());
  if (await readEditor(editor)) await deleteFocusedText(page);
}

/** False when the editor does not take the keyboard: keys would then go to wherever the user is by now. */
export function focusEditor(editor: Editor): Promise<boolean> {
  return editor.evaluate((element) => {
    (element as HTMLElement).focus();
    return element.isConnected && element.contains((element.getRootNode() as Document).activeElement);
  });
}

/** The editor's text; empty as well when the editor is gone. */
export function readEditor(editor: Editor): Promise<string> {
  return editor.evaluate((element) => {
    const text = element instanceof HTMLTextAreaElement ? element.value : element.textContent;
    return element.isConnected ? (text ?? '').trim() : '';
  });
}

/** Sends only the paste event: the user's clipboard stays as it is. */
function paste(element: Element, text: string): void {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  element.dispatchEvent(
    new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true }),
  );
}

// Writes into the editors of the big sites. They process all input themselves, and some accept only part of
// it, or only one kind of input. So the text is entered and checked, in several ways if necessary, until the
// editor contains exactly this text.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { deleteFocusedText, insertText, lettersOf } from './keyboard.ts';

export type Editor = ElementHandle<Element>;

/** All at once, like an input method; key by key; or as if pasted, but without the user's clipboard. */
export type WritingWay = 'insert' | 'type' | 'paste';

/**
 * Replaces the editor's content. Resolves to false when the editor does not contain the whole text in the
 * end.
 */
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
    // In plain text fields, the key for a line break often sends the text.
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

/** Resolves to false when the editor does not get the focus. Keys would then go to some other element. */
export function focusEditor(editor: Editor): Promise<boolean> {
  return editor.evaluate((element) => {
    (element as HTMLElement).focus();
    return element.isConnected && element.contains((element.getRootNode() as Document).activeElement);
  });
}

/** The editor's text; also empty when the editor no longer exists. */
export function readEditor(editor: Editor): Promise<string> {
  return editor.evaluate((element) => {
    const text = element instanceof HTMLTextAreaElement ? element.value : element.textContent;
    return element.isConnected ? (text ?? '').trim() : '';
  });
}

/** Only sends the paste event, so the user's clipboard does not change. */
function paste(element: Element, text: string): void {
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', text);
  element.dispatchEvent(
    new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true }),
  );
}

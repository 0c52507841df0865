// Keys that edit and send.

import type { KeyInput, Page } from 'puppeteer-core';

/** The key that this system uses for shortcuts. */
const MOD_KEY = process.platform === 'darwin' ? 'Meta' : 'Control';

/** Releases the key even after a failure: otherwise all later text on this page would act as shortcuts. */
export async function pressShortcut(page: Page, key: KeyInput, command?: string): Promise<void> {
  await page.keyboard.down(MOD_KEY);
  try {
    await page.keyboard.press(key, { commands: command ? [command] : [] });
  } finally {
    await page.keyboard.up(MOD_KEY);
  }
}

/** Empties the editor that has the keyboard. The shortcut itself would type a letter in some editors. */
export async function deleteFocusedText(page: Page): Promise<void> {
  const session = await page.createCDPSession();
  try {
    const key = { key: 'a', code: 'KeyA', windowsVirtualKeyCode: 65 };
    await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, commands: ['selectAll'] });
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  } finally {
    await session.detach().catch(() => {});
  }
  await page.keyboard.press('Backspace');
}

/**
 * Puts a text in at once, as an input method does, so that the page takes notice of it. Line breaks come
 * from their key: editors that build paragraphs themselves know no others.
 */
export async function insertText(
  page: Page,
  text: string,
  { nextLine = () => page.keyboard.press('Enter') } = {},
): Promise<void> {
  const session = await page.createCDPSession();
  try {
    for (const [index, line] of text.split('\n').entries()) {
      if (index > 0) await nextLine();
      // After a name that is still open, Enter would take the site's suggestion.
      const closed = /(^|\s)[@#$]\w+$/.test(line) ? `${line} ` : line;
      if (line) await session.send('Input.insertText', { text: closed });
    }
  } finally {
    await session.detach().catch(() => {});
  }
}

/** Replaces typographic signs by those on a keyboard; dashes too, where an editor stumbles over them. */
export function plainCharacters(text: string, { dashes = false } = {}): string {
  const plain = text.replace(/[‘’]/g, "'").replace(/[“”]/g, '"').replaceAll('…', '...').trim();
  return dashes ? plain.replaceAll('—', '--').replaceAll('–', '-') : plain;
}

/** Letters and digits alone, for comparing texts: editors change spaces and signs. */
export const lettersOf = (text: string) => text.replace(/[^\p{L}\p{M}\p{N}]/gu, '');

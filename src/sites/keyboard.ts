// Keys for editing and sending.

import type { KeyInput, Page } from 'puppeteer-core';

/** The modifier key for shortcuts on this system. */
const MOD_KEY = process.platform === 'darwin' ? 'Meta' : 'Control';

/**
 * Releases the key even after an error. Otherwise all text typed later on this page would act as shortcuts.
 */
export async function pressShortcut(page: Page, key: KeyInput, command?: string): Promise<void> {
  await page.keyboard.down(MOD_KEY);
  try {
    await page.keyboard.press(key, { commands: command ? [command] : [] });
  } finally {
    await page.keyboard.up(MOD_KEY);
  }
}

/**
 * Empties the focused editor. It does not send the shortcut itself, since that would type a letter in some
 * editors.
 */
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
 * Inserts a text at once, like an input method, so that the page notices it. Line breaks are sent as keys,
 * since editors that build their own paragraphs accept nothing else.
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
      // When a line ends in a name such as "@ada", Enter would accept the site's suggestion. A space closes
      // the list.
      const closed = /(^|\s)[@#$]\w+$/.test(line) ? `${line} ` : line;
      if (line) await session.send('Input.insertText', { text: closed });
    }
  } finally {
    await session.detach().catch(() => {});
  }
}

/**
 * Replaces typographic characters by those on a keyboard. Dashes are replaced too, since some editors cannot
 * handle them.
 */
export function plainCharacters(text: string, { dashes = false } = {}): string {
  const plain = text.replace(/[‘’]/g, "'").replace(/[“”]/g, '"').replaceAll('…', '...').trim();
  return dashes ? plain.replaceAll('—', '--').replaceAll('–', '-') : plain;
}

/** Only the letters and digits, for comparing texts: editors change spaces and punctuation. */
export const lettersOf = (text: string) => text.replace(/[^\p{L}\p{M}\p{N}]/gu, '');

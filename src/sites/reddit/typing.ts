// Types like a person.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { findElement } from '../page-functions.ts';

const TYPE_RAMP_AFTER = 800;
const TYPE_RAMP_OVER = 800;
const TYPE_RAMP_FLOOR = 0.5;
/** Longer texts are pasted, as people do, so that the other agents do not wait too long. */
const MAX_TYPED = 3000;

/**
 * Types into the focused element; a line break is the Enter key. If the user clicks elsewhere, the remaining
 * text would trigger shortcuts of the page, so the element is focused again first. If it no longer exists,
 * the typing ends.
 */
export async function humanType(page: Page, text: string): Promise<void> {
  const editor = await findElement(page, (dom) => dom.focused());
  const isRich = await editor?.evaluate((element) => (element as HTMLElement).isContentEditable);
  const keys = isRich ? withoutMarkers(text) : text;
  for (const [position, character] of [...keys].entries()) {
    const keyboard = editor && (await takeKeyboard(editor).catch(() => 'gone'));
    if (keyboard === 'gone') return;
    if (keyboard === 'back') await page.keyboard.press('End', { commands: ['moveToEndOfDocument'] });
    await page.keyboard.type(character);
    if (position >= MAX_TYPED) continue;
    const [min, max] = '.,!?'.includes(character) ? [120, 300] : [40, 120];
    await pause((min + Math.random() * (max - min)) * typePaceMultiplier(position));
  }
}

/** Removes the list markers after the first item, since the editor adds them itself. */
function withoutMarkers(text: string): string {
  return text.replace(/^(?:[-*+]|\d+[.)]) .*(?:\n(?:[-*+]|\d+[.)]) .*)+/gm, (list) =>
    list.replace(/\n(?:[-*+]|\d+[.)]) /g, '\n'),
  );
}

function takeKeyboard(editor: ElementHandle<Element>): Promise<'there' | 'back' | 'gone'> {
  return editor.evaluate((element) => {
    const root = element.getRootNode() as Document | ShadowRoot;
    const isThere = () => element.contains(root.activeElement);
    if (isThere()) return 'there';
    (element as HTMLElement).focus({ preventScroll: true });
    return isThere() ? 'back' : 'gone';
  });
}

/**
 * Long texts are typed faster, with pauses down to half as long, so that they do not use the browser for
 * minutes.
 */
export function typePaceMultiplier(position: number): number {
  const ramp = Math.min(1, Math.max(0, position - TYPE_RAMP_AFTER) / TYPE_RAMP_OVER);
  return 1 - ramp * (1 - TYPE_RAMP_FLOOR);
}

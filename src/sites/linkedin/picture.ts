// Adds a picture to a post that is being written.

import { setTimeout as pause } from 'node:timers/promises';
import type { ElementHandle, Page } from 'puppeteer-core';
import { type Action, actOnPage, type Dom, findElement } from '../page-functions.ts';
import { waitFor } from '../polling.ts';

const CHOOSER_MS = 3000;

/**
 * Attaches a picture. Resolves to false when the site does not accept it; the post can be published without
 * it.
 */
export async function attachPicture(page: Page, file: string): Promise<boolean> {
  // While we wait for the file chooser, the system does not open its own dialog on the user's screen.
  const chooser = page.waitForFileChooser({ timeout: CHOOSER_MS }).catch(() => undefined);
  const isAsked = await actOnPage(page, clickPhoto);
  await pause(1000);
  const input = (await findElement(page, findInput)) as ElementHandle<HTMLInputElement> | null;
  const opened = isAsked || input ? await chooser : undefined;
  if (opened) await opened.accept([file]);
  else if (input) await input.uploadFile(file);
  await input?.dispose();
  if (!opened && !input) return false;
  await pause(3000);
  // The site first offers to edit the picture.
  await waitFor(async () => !(await actOnPage(page, clickOn)), { ms: 6000, everyMs: 1000 });
  return true;
}

/** Clicks the photo button of the composer. The feed behind it has one too, which starts another post. */
const clickPhoto: Action<[], boolean> = {
  run(dom) {
    const buttons = dom.findAll('[role="dialog"] button[aria-label]');
    const labels = ['linkedin.add-photo', 'linkedin.photo'] as const;
    const [button] = labels.flatMap((label) => buttons.filter((button) => dom.says(button, label) === 'yes'));
    button?.click();
    return button !== undefined;
  },
};

const findInput = (dom: Dom) => dom.find('input[type="file"][accept*="image"]');

const clickOn: Action<[], boolean> = {
  run(dom) {
    const buttons = dom.findAll('[role="dialog"] button');
    const next = buttons.find(
      (button) => dom.says(button, 'linkedin.next') === 'yes' && !button.matches(':disabled'),
    );
    next?.click();
    return next !== undefined;
  },
};

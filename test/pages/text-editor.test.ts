/*
 * Types into a sample page with the text editor and follows its counter, its save button and the
 * rewriting of the text. The answer to `improvePost` is a promise that the test settles itself, so
 * it can click and type while a rewrite is under way.
 */
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { launchPages } from './harness.ts';

const pages = await launchPages('test/pages/samples');
afterAll(() => pages.close());

test('a text is counted like on its site, and rewritten only once at a time', async () => {
  const writing = Promise.withResolvers<{ ok: true; improved: string }>();
  const sample = await pages.open('text-editor', { answers: { improvePost: () => writing.promise } });
  onTestFinished(sample.close);
  const { page } = sample;
  const canSave = () => page.$eval('#save', (button) => !(button as HTMLButtonElement).disabled);

  // A blank text must not be sent: this click would otherwise raise the count of `improvePost` at
  // the end to 2.
  await page.type('#text', '  ');
  await sample.click('.improve');
  // 256 letters, a space and a link counted as 23 make 280. Setting `value` fires no input event,
  // so the page notices the text with the "!" typed below, which counts as part of the link.
  await page.$eval('#text', (field) => {
    (field as HTMLTextAreaElement).value = `${'a'.repeat(256)} https://northwind.example/${'long'.repeat(9)}`;
  });
  await page.focus('#text');
  await page.keyboard.press('End');
  await page.keyboard.type('!');
  await sample.reads('.char-counter[aria-live=off]', '280 / 280');
  expect(await canSave()).toBe(true);
  await page.keyboard.type(' b');
  await sample.reads('.char-counter.over[aria-live=polite]', '282 / 280');
  expect(await canSave()).toBe(false);
  // On the other platform the link counts in full, so the same text has 322 characters.
  await sample.click('#switch');
  await sample.reads('.char-counter', /^3\d\d \/ 3000$/);

  await sample.click('.improve');
  await sample.click('.improve');
  await page.focus('#text');
  // Nothing typed during the rewrite survives: the result is saved and counted as 7 characters.
  await page.keyboard.type('typed meanwhile');
  writing.resolve({ ok: true, improved: 'Better.' });
  await sample.reads('#saved', 'Better.');
  await sample.reads('.char-counter', '7 / 3000');
  expect(sample.count('improvePost')).toBe(1);

  sample.answers.improvePost = { ok: false };
  await sample.click('.improve');
  await sample.reads('#message', 'Could not improve. Try again.');
  expect(await page.$eval('#text', (field) => (field as HTMLTextAreaElement).value)).toBe('Better.');
});

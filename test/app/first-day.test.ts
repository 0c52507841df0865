/*
 * Walks one agent through its first day in the page of the application. The agent's text is held
 * back by a promise, so the test decides when a run can finish: the first is paused halfway, the
 * second goes through. Later steps read what earlier ones left, such as the count of posts, the
 * schedule on the card and the table of activity.
 */
import { expect, test } from 'vitest';
import { REPLY, startOnReddit } from './on-reddit.ts';

test('an agent is started, watched, paused and scheduled, and its actions can be found', async () => {
  // The agent keeps working until the test resolves this.
  const written = Promise.withResolvers<string>();
  const { page, reddit } = await startOnReddit(() => written.promise);
  const click = (selector: string) => page.locator(selector).click();
  const shows = (selector: string, text: string) => page.locator(`${selector} ::-p-text(${text})`).wait();
  const card = '#agent-card-a';

  await click(`${card} ::-p-text(Start)`);
  await click('#sb-live');
  await shows('.browser-bar', 'Running: Ada');
  await shows('#browser-log', 'Replying to u/bea');
  await page.locator('[data-shown]').wait();

  await click('nav ::-p-text(Agents)');
  await shows(`${card}.is-running`, 'Working…');
  await click(`${card} ::-p-text(Pause)`);
  await shows(card, 'Start');
  // The pause came while the text was still unwritten. Releasing it only now shows that a reply
  // finished after the pause is not posted.
  written.resolve(REPLY);
  await shows(`${card}:not(.is-running)`, 'Start');
  await shows(card, 'Paused');
  const count = () => page.$eval('#stat-posts-a', (count) => count.textContent);
  expect(await count()).toBe('0');
  expect(reddit.posts[0].comments.filter(({ author }) => author === 'ada')).toEqual([]);

  await click(`${card} ::-p-text(Start)`);
  await expect.poll(count, { timeout: 280_000 }).toBe('1');
  await click('nav ::-p-text(Agents)');
  await shows(`${card}:not(.is-running)`, 'next run in');

  await click(`${card} [aria-label="Automation options"]`);
  await click('.menu ::-p-text(Schedule automation…)');
  // The card says Weekdays afterwards, so these clicks take two days out of the selection.
  for (const day of ['Sat', 'Sun']) await click(`#automation-recurring label::-p-text(${day})`);
  await page.locator('[name=startTime]').fill('08:00');
  await page.locator('[name=endTime]').fill('12:00');
  await click('.modal ::-p-text(Save schedule)');
  await shows(card, 'Weekdays 8 AM–12 PM');
  await shows(card, 'next run'); // which may be after the weekend

  await click('nav ::-p-text(Analytics)');
  await shows('.activity tbody', REPLY);
  await shows('.activity tbody', 'u/bea');
});

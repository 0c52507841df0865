// The review queue with 200 e-mail drafts, as many as the page loads at once, compared with putting the same
// markup into a page by hand: drawing all of it, and one draft that has changed. Both include the layout.

import type { EmailQueueItem } from '../../src/shared/shared.ts';
import { initial } from '../../test/pages/agents.ts';
import { campaign, email, profile, queueAnswers } from '../../test/pages/emails.ts';
import { launchPages, type OpenPage } from '../../test/pages/harness.ts';
import { compared, copyMarkup, drawMarkup } from '../compared.ts';
import type { Measurement } from './bench.ts';

const DRAFTS = 200;
/** How many drafts change in one round. */
const CHANGES = 10;

export async function bench(): Promise<Measurement[]> {
  const pages = await launchPages();
  try {
    const messages = Array.from({ length: DRAFTS }, (_, index) => draft(index));
    const answers = {
      ...queueAnswers(messages),
      listEmailCampaigns: { ok: true as const, campaigns: [campaign('c1')] },
    };
    const drawn = await pages.open('main', { answers });
    const bare = await pages.open('main');
    await drawn.send('init', initial([profile]));
    await drawn.click('nav button::-p-text(Outreach)');
    await drawn.click('.campaign-card .open');
    await drawn.click('[role=tab]::-p-text(Review queue)');
    await drawn.page.waitForFunction(
      (count) => document.querySelectorAll('.mail-row').length === count,
      {},
      DRAFTS,
    );
    await copyMarkup(drawn.page, bare.page);
    return [await whole(drawn, bare), await oneChanged(drawn, bare)];
  } finally {
    await pages.close();
  }
}

/** Switches to the follow-ups, of which there are none, and back, which draws the whole queue again. */
function whole(drawn: OpenPage, bare: OpenPage): Promise<Measurement> {
  return compared(
    `review queue with ${DRAFTS} e-mails, beside its markup`,
    () =>
      drawn.page.evaluate(() => {
        const [all, , followUps] = document.querySelectorAll<HTMLElement>('.email-bar [role=tab]');
        followUps.click();
        all.click();
        return document.body.offsetHeight;
      }),
    () => drawMarkup(bare.page, '.mail-rows'),
    { goal: 2, rounds: 20 },
  );
}

/** Types one letter into the current draft. */
function oneChanged(drawn: OpenPage, bare: OpenPage): Promise<Measurement> {
  return compared(
    'one of them changed, beside its markup',
    () =>
      drawn.page.evaluate((times) => {
        const field = document.querySelector('.mail-row .body') as HTMLTextAreaElement;
        for (let time = 0; time < times; time++) {
          field.value += 'a';
          field.dispatchEvent(new Event('input', { bubbles: true }));
          void document.body.offsetHeight;
        }
      }, CHANGES),
    () =>
      bare.page.evaluate((times) => {
        for (let time = 0; time < times; time++) {
          const row = document.querySelector('.mail-row') as HTMLElement;
          row.outerHTML = String(row.outerHTML);
          void document.body.offsetHeight;
        }
      }, CHANGES),
    { goal: 2, rounds: 20 },
  );
}

function draft(index: number): EmailQueueItem {
  const name = `Jonas Brandt ${index}`;
  return email(`m${index}`, {
    createdAt: new Date(1_700_000_000_000 - index * 60_000).toISOString(),
    subject: '60 calls a day in Augsburg',
    bodyText:
      'Hi Jonas,\n\nyour ad looks for somebody to take 60 calls a day. About 40 of those are people who only want to move an appointment.\n\nShall I show you on your own calendar, 15 minutes, next week?',
    to: { ...email('x').to, name, company: 'Praxis Brandt', location: 'Augsburg' },
    score: 88,
    reasoning: 'Runs two practices in Augsburg and books by phone only.',
    emailConfidence: 0.92,
    emailMethod: 'scraped',
    totalSteps: 3,
    nextWaitDays: 3,
  });
}

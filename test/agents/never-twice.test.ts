// A text left, and nobody saw it arrive. On every site the user may try again, at any time, and it stands there once.

import { expect, test, vi } from 'vitest';
import { loginPlatform } from '../../src/browser/browser.ts';
import { DAY } from '../../src/shared/shared.ts';
import { hurry, setTimeout as later } from '../doubles/hurry.ts';
import { type Answerer, SITES } from './six-sites.ts';

vi.mock('node:timers/promises', () => import('../doubles/hurry.ts'));

const CONGRATULATIONS = 'Congratulations!';

function sendUnseen({ agent, book }: Answerer, text: string): void {
  const site = loginPlatform(agent.platform) ?? '';
  const claim = { site, account: '', agentId: agent.id, draftId: 'i', kind: 'reply' } as const;
  book.settle(book.release(claim, text) ?? 0, 'unknown');
}

test.each(SITES)('on %s a text is found a week later, below 150 others', async (_name, open) => {
  await using site = await open();
  const { page, context, answerer, answers, answer, answerElsewhere } = site;
  hurry(page);
  const agent = answerer();
  sendUnseen(agent, CONGRATULATIONS);
  answer('ada', CONGRATULATIONS);
  for (const place of Array(150).keys()) answer('otto', `Answer ${place}`);
  for (const place of Array(12).keys()) answerElsewhere(`Word ${place}`);
  await later(7 * DAY);
  const item = { id: 'i', type: 'reply', content: 'Congratulations to you!', context } as const;
  expect(await agent.publish(item)).toMatchObject({ ok: true, alreadyPosted: true });
  expect(answers().filter(({ author }) => author === 'ada')).toHaveLength(1);
});

test.each(SITES)('on %s a text of somebody else is not taken for the own one', async (_name, open) => {
  await using site = await open();
  const { page, context, answerer, answers, answer, answerElsewhere } = site;
  hurry(page);
  answerElsewhere('An earlier word');
  await later(DAY);
  const agent = answerer();
  sendUnseen(agent, CONGRATULATIONS);
  answer('otto', CONGRATULATIONS);
  answerElsewhere(CONGRATULATIONS);
  await later(DAY);
  const item = { id: 'i', type: 'reply', content: CONGRATULATIONS, context } as const;
  expect(await agent.publish(item, 'planned')).toMatchObject({ ok: false, mayBeOut: true });
  expect(answers()).toHaveLength(1);
  expect(await agent.publish(item)).toMatchObject({ ok: true });
  expect(answers().map(({ author }) => author)).toEqual(['otto', 'ada']);
});

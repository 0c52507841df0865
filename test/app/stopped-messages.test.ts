// Two agents of one account write to the same people, the user writes to them too, and the agents are stopped
// in every possible way. Nobody may get two messages, and what was not sent yet must be kept.

import { expect, test, vi } from 'vitest';
import {
  type Agent,
  DAY,
  type OutreachMessage,
  type OutreachSendProgress,
  type Tarvo,
} from '../../src/shared/shared.ts';
import { sendAll, startMessages } from './messages.ts';

const SITES = {
  x: { name: 'X', nameOf: (person: string) => `@${person}` },
  reddit: { name: 'Reddit', nameOf: (person: string) => `u/${person}` },
  instagram: { name: 'Instagram', nameOf: (person: string) => `@${person}` },
};

test.each(Object.keys(SITES) as (keyof typeof SITES)[])(
  'on %s nobody gets two messages from an account, and nothing is sent after a stop',
  async (agentId) => {
    const { name, nameOf } = SITES[agentId];
    const { [agentId]: site, store, start, logIn, draft, letters } = await startMessages();
    // Just the agent under test is scheduled, so that `stopScheduler` has something to stop. With
    // the next run a day away, no ordinary run falls into the test.
    const agents = store.loadAgents().map((agent) => ({
      ...agent,
      schedulerOn: agent.id === agentId,
      scheduleFreqHrs: 24,
      nextRunAt: Date.now() + DAY,
    }));
    const writer = agents.find(({ id }) => id === agentId) as Agent;
    store.saveAgents([...agents, { ...writer, id: 'other' }]);
    const people = ['mila', 'otto', 'pia', 'rik', 'sam'];
    const [mila, ...others] = people.map((person) =>
      draft(agentId, person, `Hello ${person}, who pays you late?`),
    );
    // The second agent has drafts for two of the same people, in other words, so a comparison of
    // texts could not find the duplicates.
    const rivals = ['mila', 'rik'].map((person) =>
      draft(agentId, person, `Hi ${person}, it is me.`, undefined, 'other'),
    );
    // The user has already written to sam.
    letters[agentId].write('ada', 'sam', 'Hi Sam!');

    const { signIn, ask, tell, page, shows, output } = await start();
    await signIn();
    await logIn();
    await ask('approveOutreach', { agentId, messageIds: [mila, ...others] });
    await ask('approveOutreach', { agentId: 'other', messageIds: rivals });

    // Counts how often the line appeared since the start: splitting at n occurrences gives n + 1
    // parts. The counts therefore go on from 1 to 3 over the three attempts.
    const isSending = (count: number) =>
      vi.waitFor(() => expect(output().split('Sending your DM').length).toBe(count + 1), {
        timeout: 280_000,
      });
    const isKept = (why: string) =>
      vi.waitFor(() => expect(output()).toContain(`${why} Keeping remaining ${name} drafts.`), {
        timeout: 280_000,
      });
    const hears = (what: string) => page.waitForSelector(`[data-told*="${what}"]`);
    const before = letters[agentId].all.length;
    // A slow site leaves time for each stop to arrive after the line was logged and before the
    // message is sent.
    site.thinks = 1500;

    await ask('sendOutreachAll', { agentId });
    await isSending(1);
    tell('logout');
    await shows('signin');
    await isKept('Nothing is sent until you sign in again.');
    await signIn();

    await ask('sendOutreachAll', { agentId });
    await isSending(2);
    await ask('stopScheduler', agentId);
    await isKept('This agent is paused. Start it again, or send its messages one by one.');
    await ask('startScheduler', agentId);

    await page.evaluate(() => {
      const { tarvo } = globalThis as unknown as { tarvo: Tarvo };
      // The page collects error texts, or the phase where there is no error, in one attribute.
      // `hears` can then find a text that was reported before it began to wait.
      tarvo.onOutreachSendProgress(({ phase, error = phase }: OutreachSendProgress) => {
        document.body.dataset.told = `${document.body.dataset.told ?? ''}\n${error}`;
      });
    });
    await ask('sendOutreachAll', { agentId });
    await isSending(3);
    // Of the five approved messages one is being sent already, so four are dropped from the queue.
    expect(await ask('cancelOutreachSends')).toEqual({ ok: true, dropped: people.length - 1 });
    await hears('idle');
    expect(letters[agentId].all).toHaveLength(before);

    site.thinks = 30;
    // `sam` is left out because the user's own letter counts. The agent sends to mila, otto, pia
    // and rik, which makes exactly one letter for each of the five.
    await sendAll(ask, agentId, [mila, ...others.slice(0, 3)]);
    await ask('sendOutreachAll', { agentId: 'other' });
    for (const person of ['mila', 'rik']) {
      await hears(`Another of your agents has already written to ${nameOf(person)}.`);
    }
    for (const person of people) expect(letters[agentId].to(person)).toHaveLength(1);
    const { messages } = await ask('getOutreachQueue', {});
    const waiting = messages.filter(({ status }: OutreachMessage) => status === 'approved');
    // Mila and rik are the refused drafts of the other agent, sam that of the first. All three
    // stay approved.
    expect(waiting.map(({ handle }: OutreachMessage) => handle).toSorted()).toEqual(['mila', 'rik', 'sam']);
  },
  300_000,
);

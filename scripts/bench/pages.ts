// Drawing the main page with 200 agents, compared with putting the same markup into a page by hand: all of
// it, and what one event changes. Both include the layout.

import type { Page } from 'puppeteer-core';
import type { EventName, EventPayload, LiveAgent } from '../../src/shared/shared.ts';
import { agent, initial } from '../../test/pages/agents.ts';
import { launchPages } from '../../test/pages/harness.ts';
import { compared, copyMarkup, drawMarkup } from '../compared.ts';
import type { Measurement } from './bench.ts';

const AGENTS = 200;
const EVENTS = 50;
const PLATFORMS = ['reddit-reply', 'twitter-reply', 'linkedin-post', 'instagram', 'threads-post'] as const;

/** The elements that change when a run begins or ends. */
const PLACES = ['#agent-card-a7', '.agent-row:nth-of-type(8)', 'nav', '.sidebar > footer'];

export async function bench(): Promise<Measurement[]> {
  const pages = await launchPages();
  try {
    const drawn = await pages.open('main');
    const bare = await pages.open('main');
    await drawn.send('init', initial(Array.from({ length: AGENTS }, (_, index) => worker(index))));
    // Agent a7 is the eighth in the list, because the indexes start at 0, and so PLACES asks for
    // the eighth row.
    const run = (running: boolean) => drawn.send('agent-status', { agentId: 'a7', running });
    await run(false);
    // Taken after the run has ended and again after it has begun, so that the bare page can later
    // be given both states.
    const idle = await markup(drawn.page, PLACES);
    await run(true);
    const running = await markup(drawn.page, PLACES);
    await copyMarkup(drawn.page, bare.page);

    // Keeps the full list inside the page. The timed rounds then pass a reference to it, and
    // sending 200 agents over is not part of the time.
    const payload = await drawn.page.evaluateHandle(
      (agents) => agents,
      initial(Array.from({ length: AGENTS }, (_, index) => worker(index))),
    );
    const none = initial([]);
    return [
      await compared(
        `main page with ${AGENTS} agents, beside its markup`,
        () =>
          drawn.page.evaluate(
            (empty, full) => {
              const { __send } = window as unknown as Sender;
              // An empty list goes first, so that the full one never follows an identical list.
              __send('init', empty);
              __send('init', full);
              // Reading the height forces the browser to do the layout now, within the measured
              // time.
              return document.body.offsetHeight;
            },
            none,
            payload,
          ),
        () => drawMarkup(bare.page, '#page'),
        { goal: 2, rounds: 20 },
      ),
      await compared(
        `a run begins or ends among ${AGENTS} agents, beside its markup`,
        () =>
          drawn.page.evaluate((times) => {
            const { __send } = window as unknown as Sender;
            // Even numbers begin the run and odd ones end it. The last of the 50 is number 49, so
            // a round leaves the agent idle.
            for (let time = 0; time < times; time++) {
              __send('agent-status', { agentId: 'a7', running: time % 2 === 0 });
              void document.body.offsetHeight;
            }
          }, EVENTS),
        () =>
          bare.page.evaluate(
            (places, times, ...states) => {
              // The states arrive in the order running, idle, so `time % 2` picks the same state
              // here as the events do on the other side.
              for (let time = 0; time < times; time++) {
                for (const [index, place] of places.entries()) {
                  // Looked up again each time, because setting `outerHTML` puts a new element in
                  // place of the old one.
                  const element = document.querySelector(place) as HTMLElement;
                  element.outerHTML = states[time % 2][index];
                }
                void document.body.offsetHeight;
              }
            },
            PLACES,
            EVENTS,
            running,
            idle,
          ),
        { goal: 2, rounds: 20 },
      ),
    ];
  } finally {
    await pages.close();
  }
}

interface Sender {
  __send<E extends EventName>(event: E, payload: EventPayload<E>): void;
}

/**
 * Mixes the agents by index. Number 7 gets platform 7 % 5 = 2, `linkedin-post`, automatic approval
 * and no scheduler; number 6 gets `twitter-reply`, manual approval and a next run in six minutes.
 */
function worker(index: number): LiveAgent {
  return agent(`a${index}`, {
    platform: PLATFORMS[index % PLATFORMS.length],
    personaName: `Agent ${index}`,
    approvalMode: index % 3 === 0 ? 'manual' : 'auto',
    schedulerOn: index % 2 === 0,
    nextRunAt: index % 2 === 0 ? Date.now() + index * 60_000 : null,
  });
}

/**
 * A selector without a match throws here, which ends the benchmark instead of comparing with less
 * markup.
 */
const markup = (page: Page, places: string[]): Promise<string[]> =>
  page.evaluate(
    (all) => all.map((place) => (document.querySelector(place) as HTMLElement).outerHTML),
    places,
  );

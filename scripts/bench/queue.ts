// The Actions queue with 1,000 drafts of 50 agents, compared with putting the same markup into a page by
// hand: drawing all of it, and adding one draft. Both include the layout.

import type { EventName, EventPayload, PendingDraft } from '../../src/shared/shared.ts';
import { agent, initial } from '../../test/pages/agents.ts';
import { launchPages, type OpenPage } from '../../test/pages/harness.ts';
import { compared, copyMarkup, drawMarkup } from '../compared.ts';
import type { Measurement } from './bench.ts';

const AGENTS = 50;
const DRAFTS_EACH = 20;
/** How many drafts arrive and leave again in one round. */
const ARRIVALS = 10;

/**
 * Used twice: as the answer to `getAgents` and in the `init` event, so both name the same agents.
 */
const agents = Array.from({ length: AGENTS }, (_, index) =>
  agent(`a${index}`, { personaName: `Agent ${index}`, approvalMode: 'manual' }),
);

export async function bench(): Promise<Measurement[]> {
  const pages = await launchPages();
  try {
    const drawn = await pages.open('main', {
      answers: {
        getAgents: agents,
        // Gives each agent the ids d0 to d19, so an id is unique only within its agent.
        getPendingBacklog: (agentId) =>
          Array.from({ length: DRAFTS_EACH }, (_, index) => draft(agentId, index)),
      },
    });
    const bare = await pages.open('main');
    await drawn.send('init', initial(agents));
    await drawn.click('nav button::-p-text(Actions)');
    // Waits for all 1,000 rows. Copying the markup sooner could give the bare page a shorter
    // queue.
    await drawn.page.waitForFunction(
      (count) => document.querySelectorAll('.queue-row').length === count,
      {},
      AGENTS * DRAFTS_EACH,
    );
    await copyMarkup(drawn.page, bare.page);
    // The second measurement begins when the first has finished, because both work on the same two
    // pages.
    return [await whole(drawn, bare), await oneMore(drawn, bare)];
  } finally {
    await pages.close();
  }
}

/** Switches to the tab of one agent, which has 20 rows, and back, which draws the whole queue again. */
function whole(drawn: OpenPage, bare: OpenPage): Promise<Measurement> {
  return compared(
    `queue with ${AGENTS * DRAFTS_EACH} drafts, beside its markup`,
    () =>
      drawn.page.evaluate(() => {
        // Relies on the order of the tabs: the first shows all drafts, the second those of one
        // agent.
        const [all, one] = document.querySelectorAll<HTMLElement>('.queue-tabs [role=tab]');
        one.click();
        all.click();
        // Forces the layout, so that it falls within the measured time, as it does in
        // `drawMarkup`.
        return document.body.offsetHeight;
      }),
    () => drawMarkup(bare.page, '.queue-rows'),
    { goal: 2, rounds: 20 },
  );
}

async function oneMore(drawn: OpenPage, bare: OpenPage): Promise<Measurement> {
  // Starts after the ids that agent a0 already has, and runs on through the rounds: d20 to d29 in
  // the first, d30 to d39 in the next. No draft arrives under an id that was used before.
  let arrived = DRAFTS_EACH;
  // The row must stay first: the bare page inserts it anew, and replaces the other three where
  // they stand.
  const places = ['.queue-row', '#queue-count', '.queue-tabs', '#agent-card-a0'];
  // A place that is not found gives an empty text instead of being left out, so that markup and
  // selectors keep the same positions.
  const markup = await drawn.page.evaluate(
    (all) => all.map((place) => document.querySelector(place)?.outerHTML ?? ''),
    places,
  );
  return compared(
    'one draft more in it, beside its markup',
    async () => {
      // The drafts are made before the page is called, but still within the measured time.
      const items = Array.from({ length: ARRIVALS }, () => draft('a0', arrived++));
      await drawn.page.evaluate((drafts) => {
        const { __send } = window as unknown as Sender;
        for (const item of drafts) {
          __send('backlog-item-ready', { agentId: 'a0', item });
          // Asks for the layout after each draft. Without this, the browser could do it once for
          // all ten.
          void document.body.offsetHeight;
        }
      }, items);
    },
    () =>
      bare.page.evaluate(
        ([row, ...others], [, ...where], times) => {
          // Does by hand what one arrival changes: a new row at the top, then the count, the tabs
          // and the agent's card. Taking the first entry off both lists leaves `others[index]`
          // belonging to `where[index]`.
          for (let time = 0; time < times; time++) {
            document.querySelector('.queue-rows')?.insertAdjacentHTML('afterbegin', row);
            for (const [index, place] of where.entries()) {
              const element = document.querySelector(place);
              if (element) element.outerHTML = others[index];
            }
            void document.body.offsetHeight;
          }
        },
        markup,
        places,
        ARRIVALS,
      ),
    { goal: 2, rounds: 20 },
  );
}

/**
 * Describes the one function that the benchmark calls on `window`, whose own type does not have
 * it.
 */
interface Sender {
  __send<E extends EventName>(event: E, payload: EventPayload<E>): void;
}

/**
 * A higher index means an older draft, by one minute each: d0 is from now, d19 from 19 minutes
 * ago.
 */
function draft(agentId: string, index: number): PendingDraft {
  return {
    id: `d${index}`,
    type: 'reply',
    status: 'pending',
    generatedAt: Date.now() - index * 60_000,
    content:
      'Next to the button that causes the question, one sentence each. We began with the most common one.',
    context: {
      subreddit: 'SaaS',
      postAuthor: 'tom',
      postUrl: `https://www.reddit.com/${agentId}/${index}`,
      title: 'Support eats my whole day',
      postText: 'Every morning starts with 15 to 20 mails.',
      targetCommentAuthor: 'bea',
      targetCommentText: 'I wrote a help centre and nobody opens it.',
    },
  };
}

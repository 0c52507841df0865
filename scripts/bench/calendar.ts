// A week of 2,000 events, compared with putting the same markup into a page by hand: loading and drawing all
// of it, and moving one event to another day and back. Both include the layout and parsing the answer.

import type { CalendarEvent } from '../../src/shared/shared.ts';
import { agent, initial } from '../../test/pages/agents.ts';
import { launchPages, type OpenPage } from '../../test/pages/harness.ts';
import { compared, copyMarkup } from '../compared.ts';
import type { Measurement } from './bench.ts';

const AGENTS = 20;
const EVENTS = 2000;
/**
 * An even number, because moves to the right and to the left alternate and the event should end
 * where it began.
 */
const MOVES = 10;
/** A Wednesday, so the week begins two days earlier. */
const NOW = new Date(2026, 8, 16, 11, 35).getTime();
/**
 * Has to be exactly the start of the week that the page asks for, since answerAtOnce compares the
 * two numbers and answers any other start with an empty week.
 */
const MONDAY = new Date(2026, 8, 14).getTime();
const WEEK_MS = 7 * 24 * 3_600_000;

const agents = Array.from({ length: AGENTS }, (_, index) =>
  agent(`a${index}`, { personaName: `Agent ${index}`, platform: 'twitter-post' }),
);

/**
 * Both pages get the answers before the schedule is opened, so its first question is already
 * answered inside the page. The markup is copied only once events are shown; before that the bare
 * page would get an empty week.
 */
export async function bench(): Promise<Measurement[]> {
  const pages = await launchPages();
  try {
    const drawn = await pages.open('main', { clock: NOW, answers: { getAgents: agents } });
    const bare = await pages.open('main');
    const answer = JSON.stringify(Array.from({ length: EVENTS }, (_, index) => event(index)));
    for (const page of [drawn, bare]) await page.page.evaluate(answerAtOnce, answer, MONDAY);
    await drawn.send('init', initial(agents));
    await drawn.click('nav button::-p-text(Schedule)');
    await drawn.page.waitForSelector('.cal-event');
    await copyMarkup(drawn.page, bare.page);
    return [await whole(drawn, bare), await oneMoved(drawn, bare)];
  } finally {
    await pages.close();
  }
}

/** Answers inside the page, so that the trip to this process is not measured. Other weeks are empty. */
function answerAtOnce(answer: string, monday: number): void {
  const events = { read: async (from: number) => (from === monday ? JSON.parse(answer) : []) };
  Object.assign(globalThis, { events });
  Object.assign(tarvo, { getCalendarEvents: ({ from }: { from: number }) => events.read(from) });
}

interface Events {
  events: { read(from: number): Promise<CalendarEvent[]> };
}

/** Switches to the empty week before and back, which draws the whole week again. */
function whole(drawn: OpenPage, bare: OpenPage): Promise<Measurement> {
  return compared(
    `a week of ${EVENTS} events, beside its markup`,
    () =>
      drawn.page.evaluate(async () => {
        const calendar = document.querySelector('.cal-days') as HTMLElement;
        // Resolves when the page has nothing more urgent to do, which leaves time for the drawing
        // that a click sets off.
        const settled = () => new Promise((done) => requestIdleCallback(done));
        document.querySelector<HTMLElement>('[aria-label="Previous week"]')?.click();
        // Without this pause the second click could come before the empty week is drawn, and less
        // would be measured than drawing the week anew.
        await settled();
        document.querySelector<HTMLElement>('[aria-label="Next week"]')?.click();
        await settled();
        // Asking for the height forces the layout, so its cost falls within the measured time.
        return calendar.offsetHeight;
      }),
    () =>
      bare.page.evaluate(async (monday) => {
        const calendar = document.querySelector('.cal-days') as HTMLElement;
        const settled = () => new Promise((done) => requestIdleCallback(done));
        // Taken before the week is emptied; the same markup goes back in below.
        const all = calendar.innerHTML;
        calendar.innerHTML = '';
        await settled();
        // The parsed events are dropped. They are read only so that this side bears the same cost
        // of parsing as the calendar.
        await (globalThis as unknown as Events).events.read(monday);
        calendar.innerHTML = all;
        await settled();
        return calendar.offsetHeight;
      }, MONDAY),
    { goal: 2, rounds: 20 },
  );
}

function oneMoved(drawn: OpenPage, bare: OpenPage): Promise<Measurement> {
  return compared(
    'one of them moved, beside its markup',
    () =>
      drawn.page.evaluate((times) => {
        for (let time = 0; time < times; time++) {
          // Looked up anew for each move, because a redraw may have replaced the element.
          const mark = document.querySelector('[data-event="e100"]') as HTMLElement;
          // Even moves go a day to the right and odd ones back, so the event swings between two
          // days and never leaves the week.
          const key = time % 2 === 0 ? 'ArrowRight' : 'ArrowLeft';
          mark.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey: true, bubbles: true }));
          // Forces a layout after every move. Otherwise the browser could gather the ten moves
          // into a single one.
          void document.body.offsetHeight;
        }
      }, MOVES),
    () =>
      bare.page.evaluate((times) => {
        const days = [...document.querySelectorAll('.cal-day')];
        for (let time = 0; time < times; time++) {
          const mark = document.querySelector('[data-event="e100"]') as HTMLElement;
          const day = days.indexOf(mark.closest('.cal-day') as Element);
          const markup = mark.outerHTML;
          mark.remove();
          // Sunday has index 6, and the remainder leads it back to Monday at 0, so there is always
          // a day to insert into.
          days[(day + 1) % 7].insertAdjacentHTML('beforeend', markup);
          void document.body.offsetHeight;
        }
      }, MOVES),
    { goal: 2, rounds: 20 },
  );
}

/**
 * Spreads the events evenly: 604,800,000 ms over 2,000 events is one every 302,400 ms, so e100,
 * the one that is moved, lies at 8:24 on Monday. Since 7 and 20 share no factor, twenty events in
 * a row belong to twenty different agents; e3 belongs to a1.
 */
function event(index: number): CalendarEvent {
  const ts = MONDAY + Math.floor((WEEK_MS * index) / EVENTS);
  const agentId = `a${(index * 7) % AGENTS}`;
  return {
    id: `e${index}`,
    kind: 'scheduled-post',
    status: 'scheduled',
    ts,
    title: 'Scheduled post',
    agentId,
    agentName: `Agent ${agentId}`,
    platform: 'twitter-post',
    content:
      'Next to the button that causes the question, one sentence each. We began with the most common one.',
    context: {
      type: 'post',
      topic: 'support',
      author: 'bea',
      postText: 'Every morning starts with 15 mails.',
    },
  };
}

// The dialog that starts a search for people: where to look, and for how many. The search itself sends no
// messages.

import { html, nothing } from 'lit-html';
import {
  type AnswerOf,
  answerTo,
  type DmKey,
  type LiveAgent,
  runMode,
  type ThreadSuggestions,
} from '../../../shared/shared.ts';
import { type Overlay, openModal, platformBrand, showSimpleToast, workButton } from '../../kit/kit.ts';
import { showActionsPane } from '../actions/actions.ts';
import { state } from '../state.ts';
import { countChoice, countOf, newCount } from './count.ts';
import { linkError, maxFor, search } from './start.ts';
import { type Mode, SEARCHES, STEP, sources } from './texts.ts';
import { type Thread, threadList } from './threads.ts';
import './prospects.css';

/** A search for more people than this takes hours. */
const LONG = 10;

/**
 * Only the platforms that can start from a link have an entry; `linkFields` falls back to an empty
 * text for others.
 */
const PLACEHOLDERS: Partial<Record<string, string>> = {
  'linkedin-outreach': 'People-search URL (linkedin.com/search/results/people/...) or a post URL',
  'reddit-dm': 'Post URL or share link, e.g. https://www.reddit.com/r/SaaS/s/...',
};
const ANGLE =
  'Optional: how should the DMs open / what\'s the angle? e.g. "Mention I saw their comment on my r/sideproject post, I\'m the founder of Tarvo AI, invite them to try it to grow their product."';

/** What the search does that other people can see. */
function inPublic({ engageBeforeMessaging, followQualifiedProspects, linkedTwitterReplyAgentId }: LiveAgent) {
  // The sentences are independent, so there can be none, one or two. With none the result is
  // empty, and `configuration` leaves out the banner.
  const sentences: string[] = [];
  if (engageBeforeMessaging) {
    const replier = state.agentsMap.get(linkedTwitterReplyAgentId ?? '');
    const who = replier?.personaName || 'Your X Reply agent';
    // If the linked agent cannot be found, the text speaks of drafts for review, under the general
    // name from the line above.
    const isAsking = !replier || runMode(replier) === 'review';
    const how = isAsking ? 'drafts a public reply to them for your review' : 'replies to them in public';
    sentences.push(`This agent gets to know people before it writes: ${who} ${how}.`);
  }
  if (followQualifiedProspects) sentences.push('It also follows the people who fit.');
  return sentences.join(' ');
}

/**
 * Everything the user enters lives in the variables of this call, so each opening starts afresh.
 * The functions below change these variables and then call `modal.draw()`, which has `body` and
 * `actions` read them again.
 */
export function openFindProspectsModal(agentId: string): void {
  const known = state.agentsMap.get(agentId);
  // Does nothing for an unknown agent or a platform without search texts. This check is also what
  // justifies the cast to `DmKey` below.
  if (!known || !(known.platform in SEARCHES)) return;
  // A constant with the plain type, because TypeScript does not carry the check above into the
  // function declarations further down.
  const agent: LiveAgent = known;
  const { platform, personaName } = agent;
  const searches = SEARCHES[platform as DmKey];
  const brand = platformBrand(platform).name;
  // Platforms without texts for a link have one way to search, so they skip the first step and get
  // no button back to it.
  const hasChoice = searches.url !== undefined;

  /** Undefined until the user has chosen where to look. */
  let mode: Mode | undefined;
  let link = '';
  let angle = '';
  // The group's label followed by the address. The same thread can be listed in both groups, and
  // the address alone would mark it twice.
  let chosen = '';
  // One object for the life of the dialog: `countChoice` changes it in place, and `people` reads
  // it.
  const count = newCount();
  let threads: ThreadSuggestions | 'failed' | undefined;
  let criteria: AnswerOf<'get-linkedin-search-criteria'> | 'loading' | undefined;

  // The current input in the form that `maxFor` and `search` expect. The mode falls back to
  // `topic` for calls before a choice was made.
  const wish = () => ({ mode: mode ?? 'topic', link: link.trim(), angle: angle.trim() });
  // Worked out anew at each use, since the limit depends on the link. With 50 typed, a link to a
  // LinkedIn post brings it down to 20, and removing that link brings back 50.
  const people = () => countOf(count, maxFor(agent, wish()));

  const modal: Overlay = openModal({
    id: 'find-prospects-modal',
    title: `${brand} outreach`,
    subtitle: `Searching as ${personaName || brand}`,
    size: hasChoice ? 'wide' : undefined,
    body: () => (mode ? configuration(mode) : choice()),
    actions: () => html`${
      mode && hasChoice
        ? html`<span class="aside"><button class="link" @click=${back}>← Change research source</button></span>`
        : nothing
    }
      <button class="button" @click=${() => modal.close()}>Cancel</button>
      ${mode ? workButton({ label: `Find ${people()} ${people() === 1 ? 'prospect' : 'prospects'}`, look: 'primary', id: 'fp-start', run: start }) : nothing}`,
  });
  // Has to follow the assignment of `modal`, because `apply` draws it.
  if (!hasChoice) apply('topic');

  // Starts the reading without waiting for it, so the step appears at once and is drawn again when
  // the answer arrives. The focus comes after the draw, because the field or button belongs to the
  // new step.
  function apply(next: Mode): void {
    mode = next;
    // The threads are read once per dialog. A failure is kept as 'failed', which also counts as
    // present, so going back and forth does not ask again.
    if (mode === 'url' && platform === 'reddit-dm' && !threads) readThreads();
    // Unlike the threads, the criteria are read each time this step opens.
    if (mode === 'topic' && platform === 'linkedin-outreach') readCriteria();
    modal.draw();
    modal.element.querySelector<HTMLElement>(mode === 'url' ? '#fp-link' : '#fp-start')?.focus();
  }

  // Only the mode is reset. The link, the angle and the count are still there when the user picks
  // a source again.
  function back(): void {
    mode = undefined;
    modal.draw();
    modal.element.querySelector<HTMLElement>('.starting-point')?.focus();
  }

  async function readThreads(): Promise<void> {
    // `threads` stays undefined while this is waiting, which `threadList` shows as loading.
    const answer = await answerTo(tarvo.getThreadSuggestions({ agentId }));
    threads = answer.ok ? answer : 'failed';
    modal.draw();
  }

  async function readCriteria(): Promise<void> {
    // Set before the first wait, so the draw in `apply` already shows the loading text.
    criteria = 'loading';
    criteria = await answerTo(tarvo.getLinkedInSearchCriteria({ agentId }));
    modal.draw();
  }

  async function start(): Promise<void> {
    // Taken before the wait, so the number that picks the closing message is the one that was
    // sent, even if the user edits the fields meanwhile.
    const wanted = { ...wish(), count: people() };
    // An empty text from `linkError` means that the link is usable, and only then does the search
    // start. In `topic` mode the link is not checked at all.
    const problem = (mode === 'url' && linkError(agent, wanted.link)) || (await search(agent, wanted));
    // The dialog stays open with its input, so the user can correct it and try again.
    if (problem) return showSimpleToast(problem);
    modal.close();
    showActionsPane(agentId);
    showSimpleToast(
      wanted.count > LONG
        ? "Agent will find the profiles and prepare drafts to position your product. Come back and check later — don't close the app."
        : 'On it — researching prospects now. Watch the agent work.',
      7000,
    );
  }

  function choice() {
    return html`<div class="find-prospects">
      <div>
        <h3>Who should Tarvo research?</h3>
        <p>Choose where Tarvo should begin. Every prospect and draft is reviewed before sending.</p>
      </div>
      <div class="sources">${sources(platform).map(
        ({
          mode,
          name,
          text,
          bestWhen,
          action,
        }) => html`<button class="starting-point" @click=${() => apply(mode)}>
          <b>${name}</b>
          <span class="dim">${text}</span>
          <small><span class="dim">Best when</span><br />${bestWhen}</small>
          <span class="link">${action}</span>
        </button>`,
      )}</div>
      <p>Nothing sends automatically. Every draft enters your review queue first.</p>
    </div>`;
  }

  function configuration(shown: Mode) {
    // `url` is optional in the type of `SEARCHES`, hence the empty fallback.
    const { title, text } = searches[shown] ?? { title: '', text: '' };
    // The limited number, not the typed one: the notice about a long search appears from 11 people
    // on, and not at 10.
    const number = people();
    return html`<div class="find-prospects">
      <div>
        <h3>${title}</h3>
        <p>${STEP[shown]}</p>
        <p class="dim">${text}</p>
        ${inPublic(agent) ? html`<p class="banner" id="fp-in-public">${inPublic(agent)}</p>` : nothing}
      </div>
      ${shown === 'url' ? linkFields() : criteriaBox()}
      <div>
        ${countChoice(count, () => modal.draw())}
        <p class="pace" role="status">${
          number > LONG
            ? `Researching ${number} people takes a while — the agent paces itself to stay under the platform's limits. Come back and check later; don't close the app.`
            : nothing
        }</p>
      </div>
    </div>`;
  }

  function linkFields() {
    const typed = (event: Event) => (event.target as HTMLInputElement | HTMLTextAreaElement).value;
    // Replaces both fields, including an angle typed earlier; a thread without a note clears it.
    // The focus then moves to the angle, the next thing to adapt.
    const choose = (thread: Thread, group: string) => {
      link = thread.url;
      angle = thread.note;
      chosen = group + thread.url;
      modal.draw();
      modal.element.querySelector<HTMLElement>('#fp-angle')?.focus();
    };
    return html`<input
        id="fp-link"
        class="input"
        aria-label="Link"
        placeholder=${PLACEHOLDERS[platform] ?? ''}
        .value=${link}
        @input=${(event: Event) => {
          link = typed(event);
          modal.draw();
        }}
      />
      ${
        platform === 'reddit-dm'
          ? html`<textarea id="fp-angle" class="input" rows="3" aria-label="Angle" placeholder=${ANGLE} .value=${angle} @input=${(
              event: Event,
            ) => {
              angle = typed(event);
              modal.draw();
            }}></textarea>
            <div class="suggestions">${threadList(threads, ({ url }, group) => chosen === group + url, choose)}</div>`
          : nothing
      }`;
  }

  function criteriaBox() {
    // Covers platforms for which nothing is read as well as a failed read. The criteria are only
    // information, so a failure is left out silently and the search can still be started.
    if (criteria === undefined || (criteria !== 'loading' && !criteria.ok)) return nothing;
    if (criteria === 'loading') return html`<p class="well" role="status">Loading your search criteria…</p>`;
    if (criteria.kind === 'urls') {
      return html`<div class="well"><b>Your pasted searches</b>${criteria.urls.map((url) => html`<p>${url}</p>`)}</div>`;
    }
    // Any kind other than pasted searches and titles gets the general sentence.
    return criteria.kind === 'titles'
      ? html`<div class="well"><b>Job-title searches Tarvo will run</b><p>${criteria.titles.join(' · ')}</p></div>`
      : html`<p class="well">Tarvo will build LinkedIn job-title searches from your targeting profile on the next run.</p>`;
  }
}

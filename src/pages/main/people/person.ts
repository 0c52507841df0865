// One of the people whom an agent watches: who they are, their score, when their posts are checked, and the
// agent's draft for them.

import { html, nothing } from 'lit-html';
import type { ListedProfile } from '../../../shared/shared.ts';
import { icon, menuButton } from '../../kit/kit.ts';
import { drawQueue, queueRow } from '../queue/queue.ts';
import { changePerson, openProfile } from './changes.ts';
import { keyOf, people } from './known-people.ts';
import { relativeWatchTime } from './times.ts';

/** `proposal` is the key of a draft for this person. */
export function personCard(person: ListedProfile, proposal: string | undefined, isBest: boolean) {
  // Everything is taken from `person` at each draw; the only state kept outside it is the
  // selection in `people.chosen` and the failed pictures in `broken`.
  const { handle, pinned, status, qualifiedAt, score, scoreReasoning } = person;
  const isPaused = status === 'paused';
  // Needs both a finished evaluation and a score. A score of 0 is still shown, as only null counts
  // as missing.
  const fit = qualifiedAt && score !== null ? html`<strong>${score}</strong> fit` : nothing;
  return html`<article class="watched-person ${isPaused ? 'paused' : ''}" aria-label="@${handle}">
    <label class="check"><input
      type="checkbox"
      aria-label="Select @${handle}"
      .checked=${people.chosen.has(keyOf(person))}
      @change=${(event: Event) => choose([person], (event.target as HTMLInputElement).checked)}
    /></label>
    ${avatar(person)}
    <header>
      <b class="cut" data-tip="@${handle}">@${handle}</b>${pinned ? html`<span class="pinned" data-tip="Pinned">${icon('star')}</span>` : nothing}
      <span class="fit">${fit}</span>${actions(person)}
    </header>
    <div class="who">
      <span class="marks">${marks(person, isBest)}</span>
      <p>${scoreReasoning ? html`Why they stand out: ${scoreReasoning}` : 'Awaiting profile evaluation'}</p>
      <p class="facts">${facts(person).map((fact) => html`<span>${fact}</span>`)}</p>
    </div>
    ${proposal ? html`<div class="proposal">${queueRow(proposal)}</div>` : nothing}
  </article>`;
}

/**
 * Serves the checkbox of one card and the "Select all" box of the list alike. Setting a state that
 * a person already has changes nothing, so a partly selected list can be passed as it is.
 */
export function choose(persons: ListedProfile[], isChosen: boolean): void {
  for (const person of persons) {
    if (isChosen) people.chosen.add(keyOf(person));
    else people.chosen.delete(keyOf(person));
  }
  // Drawn once after the loop, because the cards, the "selected" count and the delete button all
  // read `people.chosen`.
  drawQueue();
}

/**
 * The first three badges depend on their flags; the one with the state is there for everybody.
 */
function marks({ status, qualifiedAt, isNextUp, checkedRecently }: ListedProfile, isBest: boolean) {
  // The order matters: a paused or inactive person is named so even without an evaluation.
  // `qualifiedAt` only decides between the last two texts.
  const state =
    status === 'paused'
      ? 'Paused'
      : status === 'inactive'
        ? 'Inactive'
        : qualifiedAt
          ? 'Active'
          : 'Not yet evaluated';
  // A flag that is false leaves false in the array, which the filter takes out.
  return [
    isBest && html`<span class="badge good">★ Best match</span>`,
    isNextUp && html`<span class="badge">◷ Next up</span>`,
    checkedRecently && html`<span class="badge">✓ Checked recently</span>`,
    html`<span class="badge ${status === 'active' ? 'accent' : ''}">${state}</span>`,
  ].filter((mark) => mark !== false);
}

/**
 * Being added by hand takes precedence over a hashtag, which is only named for people from other
 * sources.
 */
function facts(person: ListedProfile): string[] {
  const { source, sourceHashtag, lastRelevantPostAt, lastCheckedAt, nextCheckAt } = person;
  const found = sourceHashtag ? `Found via #${sourceHashtag}` : 'Found automatically';
  // A check whose time has passed would read as "2 hours ago" after "Next:". Passing undefined
  // instead gives "when the agent runs". An unreadable time is not due here, but gets the same
  // text from `relativeWatchTime`. A check in two and a half hours is rounded up to "in 3 hours".
  const isDue = Date.parse(nextCheckAt) <= Date.now();
  return [
    source === 'manual' ? 'Added manually' : found,
    `Recent post: ${relativeWatchTime(lastRelevantPostAt, 'none found')}`,
    `Checked: ${relativeWatchTime(lastCheckedAt)}`,
    `Next: ${relativeWatchTime(isDue ? undefined : nextCheckAt, 'when the agent runs')}`,
  ];
}

/**
 * The menu's id contains the person's key, which keeps the menus of different cards apart. The
 * labels and the commands are chosen from the same `pinned` and `status`, so each entry does what
 * it says.
 */
function actions(person: ListedProfile) {
  const { handle, pinned, status } = person;
  const isPaused = status === 'paused';
  return html`<span class="actions">
    <button class="icon-button quiet small" aria-label="Open profile" data-tip="Open profile" @click=${() => openProfile(person)}>${icon('external')}</button>
    ${menuButton(`person-${keyOf(person)}`, {
      content: icon('more'),
      label: `More about @${handle}`,
      look: 'icon-button quiet small',
      items: () => [
        {
          label: pinned ? 'Unpin' : 'Pin',
          icon: 'star',
          run: () => changePerson(person, pinned ? 'unpin' : 'pin'),
        },
        {
          label: isPaused ? 'Resume' : 'Pause',
          icon: isPaused ? 'right' : 'hand',
          run: () => changePerson(person, isPaused ? 'resume' : 'pause'),
        },
        'line',
        { label: 'Remove', icon: 'trash', danger: true, run: () => changePerson(person, 'remove') },
      ],
    })}
  </span>`;
}

/** Addresses of pictures that could not be loaded. Instagram's addresses are only valid for a few days. */
const broken = new Set<string>();

/**
 * The first letter of the handle is always drawn, so something remains when there is no picture or
 * it fails. The handle must not be empty, as its first character is read unconditionally.
 */
function avatar({ handle, avatarUrl }: ListedProfile) {
  // Remembering the address before drawing makes the next draw leave the picture out, instead of
  // requesting it again. The set outlives single cards, and a person who gets a new address is
  // tried afresh.
  const failed = () => {
    broken.add(avatarUrl);
    drawQueue();
  };
  return html`<span class="avatar" aria-hidden="true">
    <span>${handle[0].toUpperCase()}</span>
    ${
      avatarUrl && !broken.has(avatarUrl)
        ? html`<img src=${avatarUrl} alt="" loading="lazy" referrerpolicy="no-referrer" @error=${failed} />`
        : nothing
    }
  </span>`;
}

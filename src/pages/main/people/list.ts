// The people whom an agent watches, shown instead of its drafts.

import { html } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { ListedProfile } from '../../../shared/shared.ts';
import { emptyState, failedState, icon } from '../../kit/kit.ts';
import { draftFor } from '../drafts/drafts.ts';
import type { OtherView } from '../queue/queue.ts';
import { addPerson } from './adding.ts';
import { removeChosen } from './changes.ts';
import { isNew, keyOf, look, people, peopleOf, readPeople, shownPeople } from './known-people.ts';
import { choose, personCard } from './person.ts';

/**
 * Takes `shown` once, so the draft keys and the drawn list come from the same selection. People
 * without a draft add nothing to `keys`: with three people shown and one draft, it holds one key.
 */
export function peopleView(agentId: string): OtherView {
  const shown = shownPeople(agentId);
  return {
    title: 'Curated people',
    bar: html`${viewSwitch(agentId)}
      <button class="button small add-person" @click=${() => addPerson(agentId)}>${icon('plus')}Add person</button>`,
    keys: shown.flatMap(({ handle }) => draftFor(agentId, handle) ?? []),
    // Runs whenever the caller draws the list. It keeps the `shown` taken above, while `list` asks
    // `peopleOf` anew.
    list: () => list(agentId, shown),
  };
}

/** Switches between the agent's drafts and the people whom it watches. */
export function viewSwitch(agentId: string) {
  // Counts everybody whom `peopleOf` returns, not just those in the selected range, so the number
  // can be larger than the list below it.
  const { length } = peopleOf(agentId);
  const chip = (label: string, isShown: boolean) =>
    html`<button class="chip" aria-pressed=${people.isShown === isShown} @click=${() => look({ isShown })}>${label}</button>`;
  return html`<span class="people-switch" role="group" aria-label="What to show of this agent">
    ${chip('Queue', false)} ${chip(length > 0 ? `Profiles (${length})` : 'Profiles', true)}
  </span>`;
}

/**
 * Tells two kinds of empty apart. With no profiles at all there is nothing to filter, so the range
 * chips are left out; with an empty range they stay, next to a button that widens it.
 */
function list(agentId: string, shown: ListedProfile[]) {
  const all = peopleOf(agentId);
  if (all.length === 0) {
    // A failed read is only reported when there is nothing to show. Otherwise the known profiles
    // are drawn as usual.
    if (people.hasFailed) return failedState('The profiles could not be read.', readPeople);
    return emptyState({
      icon: 'users',
      title: 'No profiles yet.',
      text: 'Add one, or let the agent discover people from your hashtags.',
    });
  }
  // Chosen among the shown people, so another range can move the badge. The result is an element
  // of `shown` itself, which is why comparing with `===` finds its card.
  const best = bestMatch(shown);
  return html`${ranges(all)}
    ${
      shown.length === 0
        ? emptyState({
            text: 'No profiles were gathered in the last seven days.',
            action: html`<button class="button" @click=${() => look({ range: 'all' })}>Show all profiles</button>`,
          })
        : html`${chosenBar(shown)}
          ${repeat(shown, keyOf, (person) =>
            personCard(person, draftFor(agentId, person.handle), person === best),
          )}`
    }`;
}

function bestMatch(shown: ListedProfile[]): ListedProfile | undefined {
  // A score of 0 counts as judged, hence the comparison with null rather than a test for truth.
  const judged = shown.filter(
    ({ status, qualifiedAt, score }) => status === 'active' && qualifiedAt && score !== null,
  );
  // Starting from -1 lets a score of 0 win when nobody has more. The strict comparison keeps the
  // earlier person on a tie: of 5, 8 and 8, the second is taken. Undefined when nobody was judged.
  return judged.reduce<ListedProfile | undefined>(
    (best, person) => ((person.score ?? 0) > (best?.score ?? -1) ? person : best),
    undefined,
  );
}

/**
 * Both counts come from the full list, so they don't change when the user switches the range.
 */
function ranges(all: ListedProfile[]) {
  const chip = (range: typeof people.range, label: string, count: number) =>
    html`<button class="chip" aria-pressed=${people.range === range} @click=${() => look({ range })}>${label} <b>${count}</b></button>`;
  return html`<div class="people-bar" role="group" aria-label="Gathered">
    <span>Gathered</span> ${chip('7d', 'Last 7 days', all.filter(isNew).length)}
    ${chip('all', 'All profiles', all.length)}
  </div>`;
}

function chosenBar(shown: ListedProfile[]) {
  // Keys in `people.chosen` can belong to people outside the selected range. Only the shown ones
  // are counted here and handed to `removeChosen`, so nobody is deleted out of sight.
  const chosen = shown.filter((person) => people.chosen.has(keyOf(person)));
  // `list` calls this only with at least one person; an empty list would count as fully selected.
  // With two of five chosen, the box is indeterminate.
  const isAll = chosen.length === shown.length;
  return html`<div class="people-bar">
    <label class="check"><input
      type="checkbox"
      .checked=${isAll}
      .indeterminate=${chosen.length > 0 && !isAll}
      @change=${(event: Event) => choose(shown, (event.target as HTMLInputElement).checked)}
    />Select all</label>
    <span class="chosen cut">${chosen.length > 0 ? `${chosen.length} selected` : 'Select profiles to manage'}</span>
    <button class="button small" ?disabled=${chosen.length === 0} @click=${() => removeChosen(chosen)}>Delete selected</button>
  </div>`;
}

// The progress of a campaign: the funnel, the e-mails sent on each day, and who gets the next one.

import { html, nothing } from 'lit-html';
import { region } from '../../kit/kit.ts';
import { activityGrid } from './activity.ts';
import { book } from './known-emails.ts';
import { relativeDay } from './times.ts';
import './overview.css';

/**
 * Reads everything from the shared book when it is drawn, so a new campaign or a fresh load shows
 * only after draw() is called again. Without a sequence the grid gets an empty list.
 */
export const emailOverview = region(
  () =>
    html`<div class="email-overview">${funnel()} ${activityGrid(book.sequence?.activity ?? [])} ${upcoming()}</div>`,
);

function funnel() {
  // The stats are null before the first load and after a failed one; the funnel then shows zeros
  // instead of disappearing.
  const { discovered = 0, drafted = 0, sent = 0, replied = 0 } = book.stats ?? {};
  // The keys double as the visible labels, and their order here is the order of the funnel's
  // steps.
  const steps = Object.entries({ discovered, drafted, sent, 'replies marked': replied });
  return html`<dl class="card funnel">${steps.map(
    ([label, count]) => html`<div><dd>${count}</dd><dt>${label}</dt></div>`,
  )}</dl>`;
}

function upcoming() {
  const { upcoming: next = [], inSequence = 0, pendingFollowUps = 0 } = book.sequence ?? {};
  if (next.length === 0) return nothing;
  // Follow-ups that already have a pending draft are not upcoming. With 12 in the sequence, 3 of
  // them pending, and 5 listed, the heading says 9 and the last line says "and 4 more".
  const all = inSequence - pendingFollowUps;
  return html`<details class="card upcoming">
    <summary>Upcoming follow-ups · ${all}<small>drafts appear on the first agent run after the due date</small></summary>
    <ul>${next.map(
      ({
        company,
        prospect_name: name,
        email,
        next_step_index: step,
        due_date: due,
        next_prompt_hint: hint,
        tries,
      }) =>
        html`<li>
          <span class="cut"><b>${company || name || email}</b> · ${email}</span>
          <span>Step ${step + 1} · due ${relativeDay(due)}</span>
          ${
            tries > 0
              ? html`<span class="cut">Could not be written, and is tried again each day</span>`
              : html`<span class="cut dim" data-tip=${hint ?? ''}>${hint}</span>`
          }
        </li>`,
    )}${all > next.length ? html`<li class="dim">and ${all - next.length} more</li>` : nothing}</ul>
  </details>`;
}

// How many e-mails a person gets who does not answer, and the waiting times between them.

import { html } from 'lit-html';
import type { CampaignOverview } from '../../../shared/shared.ts';
import { type Form, textInput } from '../../kit/kit.ts';
import { agreedOn } from './changes.ts';
import { campaignForm } from './edits.ts';
import type { SequenceForm } from './form.ts';
import { saveButton } from './save-button.ts';
import './details.css';

type Row = [title: string, text: string];

/**
 * Draws the rows for whichever form contains the sequence fields. The first e-mail has no checkbox
 * and sits on day 0; the other two can be switched off.
 */
export function sequenceRows<Values extends SequenceForm>(
  form: Form<Values>,
  [first, second, third]: [Row, Row, Row],
) {
  // The cast skips the type check, so below only fields of SequenceForm may be read or passed to
  // `change`.
  const { name, values, change } = form as unknown as Form<SequenceForm>;
  // A row that is switched off gets the class `off`, but its waiting time stays in the form and
  // can still be edited.
  const followUp = (
    [title, text]: Row,
    has: 'hasSecond' | 'hasThird',
    wait: 'secondWait' | 'thirdWait',
    number: number,
  ) => html`<li class=${values[has] ? '' : 'off'}>
    <i>${number}</i>
    <label class="check">
      <input
        type="checkbox"
        id="${name}-${has}"
        .checked=${values[has]}
        @change=${() => change({ [has]: !values[has] })}
      /><span><b>${title}</b><small>${text}</small></span>
    </label>
    <label>${textInput({ name, values, change }, { name: wait, type: 'number', range: [1, 30] })} days after email ${number - 1}</label>
  </li>`;
  // The third row's number depends on the second: with both on it is 3 and waits "days after email
  // 2"; with the second off it is 2 and waits "days after email 1".
  return html`<ol class="sequence">
    <li><i>1</i><span><b>${first[0]}</b><small>${first[1]}</small></span><span>Day 0</span></li>
    ${followUp(second, 'hasSecond', 'secondWait', 2)}
    ${followUp(third, 'hasThird', 'thirdWait', values.hasSecond ? 3 : 2)}
  </ol>`;
}

export function sequenceTab(campaign: CampaignOverview) {
  const steps = campaign.steps.filter(({ enabled }) => enabled);
  // The heading counts the enabled steps of the campaign, not the checkboxes in the form, and
  // shows 1 when there are none. With fewer than three steps the later entries are undefined, and
  // the standard texts stand in when agreedOn gives nothing.
  return html`<section class="card campaign-form">
    <h2>${steps.length || 1}-email sequence</h2>
    ${sequenceRows(campaignForm(campaign), [
      ['Initial email', agreedOn(steps[0]) ?? 'Personalized first touch'],
      ['Follow-up 1', agreedOn(steps[1]) ?? 'Gentle bump after the first email'],
      ['Follow-up 2', agreedOn(steps[2]) ?? 'Close the loop without pressure'],
    ])}
    <footer>
      <small>Changes apply to future drafts; already-sent messages remain unchanged.</small>
      ${saveButton(campaign, 'sequence', 'Save sequence')}
    </footer>
  </section>`;
}

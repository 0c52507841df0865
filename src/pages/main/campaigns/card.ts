// The card of a campaign on the tab's start page. A click on it opens the campaign, except on its buttons.

import { html } from 'lit-html';
import { type CampaignOverview, HOUR, several } from '../../../shared/shared.ts';
import { workButton } from '../../kit/kit.ts';
import { momentText } from '../emails/emails.ts';
import { campaignMenu, missedText, setRunning } from './actions.ts';
import { outlookText } from './outlook.ts';
import { openEmailCampaign } from './place.ts';
import './card.css';

const SOURCES: Record<string, string> = { mcp: 'Connected list', csv: 'Uploaded list' };

/**
 * A source without an entry in SOURCES, such as 'organic', reads as 'Open web'. A new kind of list
 * therefore needs its own entry there, or its cards will claim that the people came from the web.
 */
export function sourceLabel({ source }: Pick<CampaignOverview, 'source'>): string {
  return SOURCES[source] ?? 'Open web';
}

export function statusPill({
  status,
  failed,
  missed = 0,
  outlook,
}: Pick<CampaignOverview, 'status' | 'failed' | 'missed' | 'outlook'>) {
  // Trouble outranks the status: an active campaign with 1 failed and 0 missed e-mails shows
  // "Needs attention", not "Running". A need reported by the outlook does the same, even when
  // nothing failed.
  if (failed + missed > 0 || outlook?.need) return html`<span class="badge waiting">Needs attention</span>`;
  if (status === 'active') return html`<span class="badge good">Running</span>`;
  return html`<span class="badge status-word">${status}</span>`;
}

export function campaignCard(campaign: CampaignOverview) {
  const { id, name, goal, status, failed = 0, held = 0, missed = 0 } = campaign;
  const isActive = status === 'active';
  const open = (event: MouseEvent) => {
    // Clicks on the buttons inside bubble up to the article. Without this check, Pause or the menu
    // would also open the campaign. The title button carries the class `open` and has no handler
    // of its own, so its clicks must pass through here.
    if (!(event.target as Element).closest('button:not(.open), .menu')) openEmailCampaign(id);
  };
  // An empty goal counts as missing, hence `||`.
  const text = goal || 'No campaign goal yet';
  const need = campaign.outlook?.need?.reason;
  // In a paused campaign, planned e-mails wait until it is resumed.
  const nextSend = isActive && campaign.next_activity;
  // The footer has room for one message, and the most urgent wins: a need or missed e-mails, then
  // failed ones, then held answers, then the next send. With 2 missed and 1 failed, the failed one
  // is not mentioned here. A paused campaign and one with nothing planned both end at "Open
  // campaign →".
  return html`<article class="card campaign-card" @click=${open}>
    <header>
      <span class="dim">${sourceLabel(campaign)}</span>
      ${statusPill(campaign)} ${campaignMenu(campaign, `Manage ${name}`)}
    </header>
    <h3><button class="open cut" data-tip=${name}>${name}</button></h3>
    <p class="cut" data-tip=${text}>${text}</p>
    <p class="outlook">${outlookText(campaign)}</p>
    <dl>${counts(campaign).map(
      ([count, label, look]) =>
        html`<div class=${count > 0 ? look : ''}><dd>${count}</dd><dt>${label}</dt></div>`,
    )}</dl>
    <footer>
      ${
        need || missed > 0
          ? html`<span class="failed cut" data-tip=${need || missedText(campaign)}>${need || missedText(campaign)}</span>`
          : failed > 0
            ? html`<span class="failed">${several(failed, 'email')} failed</span>`
            : held > 0
              ? html`<span>${several(held, 'answer')} to look at</span>`
              : html`<span>${nextSend ? nextSendText(nextSend) : 'Open campaign →'}</span>`
      }
      ${workButton({ label: isActive ? 'Pause' : 'Resume', look: 'small', run: () => setRunning(campaign, !isActive) })}
    </footer>
  </article>`;
}

/** Each e-mail that waits says why, in the campaign's list of planned ones. */
const nextSendText = (time: string) =>
  Date.now() - Date.parse(time) > HOUR
    ? `Planned emails wait since ${momentText(time)}`
    : `Next send ${momentText(time)}`;

/** Only the number of e-mails that wait for the user is coloured. */
const counts = ({
  researched = 0,
  awaiting_review = 0,
  scheduled = 0,
  sent = 0,
}: CampaignOverview): [number, string, string][] => [
  [researched, 'researched', ''],
  [awaiting_review, 'waiting', 'waits'],
  [scheduled, 'scheduled', ''],
  [sent, 'sent', ''],
];

// The workspace of one campaign, with its six views.

import { html, nothing } from 'lit-html';
import { type CampaignOverview, RESEARCH_SCHEDULE, several } from '../../../shared/shared.ts';
import { emptyState, icon, region, tabs, timeLabel, workButton } from '../../kit/kit.ts';
import { openAiSettings } from '../ai-settings/ai-settings.ts';
import {
  emailOverview,
  emailQueue,
  emailTools,
  inboxNotice,
  selectedEmailCampaign,
  sendingLine,
  sendingMailbox,
} from '../emails/emails.ts';
import { mailboxName, mailboxWith, openMailboxes } from '../mailboxes/mailboxes.ts';
import { campaignMenu, missedText, settleMissed } from './actions.ts';
import { sourceLabel, statusPill } from './card.ts';
import { listWork } from './lists.ts';
import { outlookText } from './outlook.ts';
import { place, setEmailWorkspaceView, showEmailCampaignHome, type WorkspaceView } from './place.ts';
import { prospectsTab } from './prospects.ts';
import { scheduleTab } from './schedule.ts';
import { sequenceTab } from './sequence.ts';
import { settingsTab } from './settings.ts';
import './workspace.css';

/**
 * The head, notices and tabs stay the same in each view; only `shown` depends on the selected one.
 */
export const campaignWorkspace = region(
  () => html`<div class="campaign-workspace">
    ${campaignHead()} ${inboxNotice()} ${campaignTabs()} ${sendingLine()} ${shown()}
  </div>`,
);

export const campaignHead = region(() => {
  const campaign = selectedEmailCampaign();
  if (!campaign) return nothing;
  const { name, settings } = campaign;
  const account = mailboxWith(settings?.emailAccountId);
  // Undefined without a mailbox, and `filter(Boolean)` then drops it, so no separator is left
  // dangling at the end of the line.
  const from = account && `from ${account.from_email || mailboxName(account)}`;
  const about = [sourceLabel(campaign), from].filter(Boolean).join(' · ');
  const work = listWork();
  // The status pill gets a copy of the campaign with `failed` set to 0, so the head does not pass
  // on the number of failures. The entry for importing a list is added to the menu only when
  // `listWork` returns something.
  return html`<header class="campaign-head">
    <button class="back" @click=${showEmailCampaignHome}>${icon('left')}Campaigns</button>
    <div>
      <div class="title">
        <h1 class="cut" data-tip=${name}>${name || 'Campaign'}</h1>
        ${statusPill({ ...campaign, failed: 0 })}
        <p class="cut" data-tip=${about}>${about}</p>
      </div>
      <span class="tools">
        ${emailTools(place.view === 'review')}
        ${campaignMenu(
          campaign,
          'Manage campaign',
          work
            ? [
                {
                  label: 'New campaign from a list',
                  icon: 'file',
                  tip: 'Imports a CSV as its own new campaign',
                  run: work.importList,
                },
              ]
            : [],
        )}
      </span>
    </div>
    <p class="outlook">${outlookText(campaign)} ${campaign.outlook?.trouble}</p>
    ${needBanner(campaign)}
  </header>`;
});

/**
 * Tells what the campaign needs from the user, with one button that leads there.
 */
function needBanner({ outlook }: CampaignOverview) {
  const { reason, wayOut } = outlook?.need ?? {};
  // Trouble with the inbox has a notice of its own.
  if (!reason || reason === sendingMailbox()?.inbox_error) return nothing;
  // Any other way out, and also a missing one, leads to the AI settings. A new kind of `wayOut`
  // needs its own case here, or its button opens the wrong place.
  const [label, open] =
    wayOut === 'mailbox' ? ['Sending accounts', openMailboxes] : ['Change model or key', openAiSettings];
  return html`<div class="banner bad">
    <p>${reason}</p>
    <button class="button small" @click=${open}>${label}</button>
  </div>`;
}

export const campaignTabs = region(() => {
  const { researched = 0, awaiting_review: waiting = 0 } = selectedEmailCampaign() ?? {};
  // A count of 0 becomes undefined, so these tabs pass no number at all instead of a zero.
  return tabs<WorkspaceView>({
    label: 'What to show of the campaign',
    selected: place.view,
    select: setEmailWorkspaceView,
    tabs: [
      { key: 'overview', label: 'Overview' },
      { key: 'prospects', label: 'Prospects', count: researched || undefined },
      { key: 'review', label: 'Review queue', count: waiting || undefined },
      { key: 'sequence', label: 'Sequence' },
      { key: 'schedule', label: 'Schedule' },
      { key: 'settings', label: 'Settings' },
    ],
  });
});

/**
 * Sequence, schedule and settings have no case here: they fall through to `emailCampaignDetails`,
 * which picks the tab itself. A new view outside that group needs a line here.
 */
function shown() {
  if (place.view === 'overview') return html`${toReview()} ${emailOverview()} ${beginning()}`;
  if (place.view === 'review') return emailQueue();
  return place.view === 'prospects' ? prospectsTab() : emailCampaignDetails();
}

/** The banner about e-mails that the user has to read or to send. */
export const toReview = region(() => {
  const campaign = selectedEmailCampaign();
  const { awaiting_review: waiting = 0, missed = 0 } = campaign ?? {};
  // Missed e-mails come first. With 2 missed and 5 waiting, only the question about the 2 is
  // shown, and the banner for the 5 appears once none are missed.
  if (campaign && missed > 0) return missedQuestion(campaign);
  if (waiting === 0) return nothing;
  return html`<p class="banner to-review">
    <span>${several(waiting, 'email')} ${waiting === 1 ? 'waits' : 'wait'} for you.</span>
    <button class="button small primary" @click=${() => setEmailWorkspaceView('review')}>Read ${waiting === 1 ? 'it' : 'them'}</button>
  </p>`;
});

/** One question for all e-mails of the campaign that could not leave for days. */
function missedQuestion(campaign: CampaignOverview) {
  // Takes the answer and returns the handler, so `settle('skip')` in the template settles nothing
  // until the button is pressed.
  const settle = (how: 'plan' | 'skip') => () => settleMissed(campaign, how);
  return html`<p class="banner to-review">
    <span>${missedText(campaign)} Do you still want to send ${campaign.missed === 1 ? 'it' : 'them'}?</span>
    ${workButton({ label: 'Skip all', look: 'small quiet', run: settle('skip') })}
    ${workButton({ label: 'Send at a good hour', look: 'small', run: settle('plan') })}
    <button class="button small primary" @click=${() => setEmailWorkspaceView('review')}>Read them</button>
  </p>`;
}

/** For a campaign that has not found anybody yet: when it will begin. */
export const beginning = region(() => {
  const { researched = 0, status, source, settings } = selectedEmailCampaign() ?? {};
  // The campaign's own schedule overrides the defaults field by field. If it sets only
  // `windowStart`, the other two still come from `RESEARCH_SCHEDULE`; without settings, all three
  // do.
  const { enabled, windowStart, windowEnd } = { ...RESEARCH_SCHEDULE, ...settings?.researchSchedule };
  // Only an active campaign whose people the agent finds itself can be waiting for its first
  // prospects. Without a selected campaign, `status` is undefined and nothing is shown either.
  if (researched > 0 || status !== 'active' || source !== 'organic') return nothing;
  // Both texts are the beginning of a sentence that ends in 'with "Find prospects".' below. A
  // change to either one has to fit that ending: with the schedule off, it reads 'Begin with "Find
  // prospects".'
  const when = enabled
    ? `The agent looks for them from ${timeLabel(windowStart)} to ${timeLabel(windowEnd)}, or once this computer is on after that, or at once`
    : 'Begin';
  return emptyState({
    icon: 'search',
    title: 'No researched prospects yet.',
    text: `${when} with "Find prospects".`,
  });
});

/** The views in which the campaign can be changed. */
export const emailCampaignDetails = region(() => {
  const campaign = selectedEmailCampaign();
  if (!campaign) return nothing;
  // Each tab is a function that gets the campaign. A view without an entry, such as 'overview',
  // yields undefined, and the container is then left empty.
  const content = { sequence: sequenceTab, schedule: scheduleTab, settings: settingsTab }[
    place.view as string
  ];
  return html`<div class="campaign-details">${content?.(campaign) ?? nothing}</div>`;
});

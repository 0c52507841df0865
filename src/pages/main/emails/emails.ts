// E-mails that the agent has drafted: the user reviews and sends them, and sees each campaign's progress.
// The Outreach tab decides where to put the parts:
//
//   showEmailAgent(), showCampaign(id)   select the agent and campaign that all parts show
//   html`${emailTools(showsDrafts)} ${inboxNotice()} ${lastSearch()} ${sendingLine()} ${emailOverview()}
//        ${emailQueue()}`

import { html } from 'lit-html';
import { onMailboxes } from '../mailboxes/mailboxes.ts';
import { book, countOf, onEmailsChange } from './known-emails.ts';
import { emailOverview } from './overview.ts';
import { startRefreshing } from './refresh.ts';
import { emailList, holding, startRows } from './rows.ts';
import { startSending } from './sending.ts';
import { emailBar, emailTools, inboxNotice } from './tools.ts';
import { startWaiting } from './waiting.ts';
import './emails.css';

export { endSequence, releaseHold, requestSending } from './decisions.ts';
export {
  book as emailBook,
  emailActionError,
  emailAgents,
  onEmailsChange,
  selectedEmailCampaign,
} from './known-emails.ts';
export { emailOverview } from './overview.ts';
export {
  openEmailOutreachTab,
  readCampaigns,
  refreshEmails,
  showCampaign,
  showEmailAgent,
  takeWantedCampaign,
} from './refresh.ts';
export { sendingLine } from './sending.ts';
export { sendingMailbox } from './sending-mailbox.ts';
export { dayAndDot, momentText, relativeDay } from './times.ts';
export { emailTools, inboxNotice } from './tools.ts';
export { emailSource } from './waiting.ts';

/** The review queue. */
export function emailQueue() {
  return html`${emailBar()} ${emailList()}`;
}

export function startEmails(): void {
  // Must be registered first, since the other listeners use the filter that it sets.
  onEmailsChange((ids) => {
    if (ids) return;
    if (countOf('all') + countOf('planned') === 0) book.filter = 'all';
  });
  startRows();
  onEmailsChange((ids) => {
    if (ids) return;
    // Most of these are above the list, so it would move.
    holding(() => {
      for (const part of [emailTools, emailBar, emailOverview, inboxNotice]) part.draw();
    });
  });
  onMailboxes(() => inboxNotice.draw());
  startRefreshing();
  startSending();
  startWaiting();
}

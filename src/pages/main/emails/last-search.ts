// Why the last search of a profile brought no drafts. The log with the reason is on another tab.

import { html, nothing } from 'lit-html';
import { region } from '../../kit/kit.ts';
import { book, selectedEmailCampaign } from './known-emails.ts';

interface Outcome {
  reason: string;
  /** Absent when the reason applies to all campaigns of the profile. */
  campaignId?: string | null;
}

const NOBODY =
  'Nobody new turned up who fits and has an e-mail address. The next search tries other sources.';

/** The latest problem of each running search that has not brought a draft yet. */
const underWay = new Map<string, string>();
/** For each profile, the campaign for which the user has requested drafts. */
const asked = new Map<string, string | null>();
/** The results of the last searches, until the next one begins. */
const outcomes = new Map<string, Outcome>();

/** Call this before starting the search, since it may end at once. The returned function undoes it. */
export function expectDrafts(agentId: string, campaignId: string | null): () => void {
  asked.set(agentId, campaignId);
  return () => void asked.delete(agentId);
}

export function startLastSearch(): void {
  tarvo.onLog(({ level, msg, agentId = '' }) => {
    if ((level === 'warn' || level === 'error') && underWay.has(agentId))
      underWay.set(agentId, msg.replace(/^Agent error: /, ''));
  });
  tarvo.onEmailOutreachUpdated(({ agentId = '', messageId, status } = {}) => {
    if (messageId && status === 'pending_review') underWay.delete(agentId);
  });
  tarvo.onAgentStatus(({ agentId, running, stopping }) => {
    if (running === undefined) return;
    if (running) {
      outcomes.delete(agentId);
      underWay.set(agentId, '');
      // A user who has stopped the run knows why there are no drafts.
      if (stopping) underWay.delete(agentId);
    } else {
      const trouble = underWay.get(agentId);
      if (trouble) outcomes.set(agentId, { reason: trouble });
      else if (trouble === '' && asked.has(agentId)) {
        outcomes.set(agentId, { reason: NOBODY, campaignId: asked.get(agentId) });
      }
      underWay.delete(agentId);
      asked.delete(agentId);
    }
    if (agentId === book.agentId) lastSearch.draw();
  });
}

export const lastSearch = region(() => {
  const { reason, campaignId } = outcomes.get(book.agentId ?? '') ?? {};
  const campaign = selectedEmailCampaign();
  // If the campaign was paused, that is why the search ended.
  const isAbout = campaignId === undefined || (campaign?.id === campaignId && campaign?.status === 'active');
  if (!reason || !isAbout) return nothing;
  return html`<div class="banner waiting inbox-notice" role="status">
    <p><b>The last search brought no new drafts.</b> ${reason}</p>
  </div>`;
});

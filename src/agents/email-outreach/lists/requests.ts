// Answers the pages' requests about lists: how far each one is, and to work on a list or a single row now.

import type { AgentTools } from '../../../engine/engine.ts';
import { type Handlers, orRefusal, tryOrLog } from '../../../shared/shared.ts';
import type { EmailAgentServices } from '../settings.ts';
import { createDrain, inBackground, STALE_MINUTES } from './drain.ts';

/**
 * The handlers check ownership and state, start or change the work, and answer at once. An ok
 * therefore means that the request was accepted, not that a row has a result.
 */
export function listRequests(tools: AgentTools, services: EmailAgentServices): Handlers {
  const { host, isPaused } = tools;
  const { emails, listDrains, stopCampaign } = services;
  const drainListCampaign = createDrain(tools, services);

  return {
    'email-list-process': orRefusal(({ agentId, campaignId }) => {
      const campaign = emails.getCampaign(campaignId);
      if (!campaign) return { ok: false, error: 'List not found' };
      if (campaign.agent_id !== agentId) return { ok: false, error: 'Campaign not found' };
      if (campaign.status !== 'active') {
        return { ok: false, error: 'Resume this campaign before processing its list.' };
      }
      if (isPaused()) return { ok: false, error: 'Runs are paused. Resume them, then start again.' };
      host.trackEvent('email_list_process_clicked', { agent_id: agentId });
      // Not awaited, because a single row may take up to three minutes before worker.ts gives up
      // on it.
      inBackground(drainListCampaign({ agentId, campaignId }));
      return { ok: true };
    }),

    'email-list-status': orRefusal(
      ({ agentId }) => {
        // Comes before the lists are read, so that rows it resets already show in this answer.
        tryOrLog('rows of lists whose worker is gone', () => emails.resetStaleProcessing(STALE_MINUTES));
        const lists = emails.csvListsStatus(agentId).map((list) => ({
          ...list,
          draining: listDrains.has(list.campaignId),
          paused: list.status === 'paused',
        }));
        return { ok: true, lists };
      },
      { lists: [] },
    ),

    'email-list-row-retry': orRefusal(({ agentId, rowId, ...options }) => {
      const row = emails.getListRow(rowId);
      // An unknown row has no agent_id to match, so it gets the same answer as a row of another
      // agent.
      if (row?.agent_id !== agentId) return { ok: false, error: 'Row not found' };
      // Must come before the drain starts, since a worker claims only rows that are waiting.
      emails.requeueListRow(rowId, options);
      host.emit('outreach-email-updated', { agentId });
      // If the whole list is being worked on already, the row gets its turn there.
      inBackground(drainListCampaign({ agentId, campaignId: row.campaign_id, onlyRowId: rowId }));
      return { ok: true };
    }),

    'email-list-delete': orRefusal(({ agentId, campaignId }) => {
      if (emails.getCampaign(campaignId)?.agent_id !== agentId) return { ok: false, error: 'List not found' };
      listDrains.delete(campaignId);
      // A worker may be in the middle of a row. Once that row is gone, isProcessing in worker.ts
      // turns false, so shouldStop tells the work to end and no result is stored.
      emails.deleteListCampaign(campaignId);
      stopCampaign(campaignId);
      host.trackEvent('email_csv_list_deleted', { agent_id: agentId });
      host.emit('outreach-email-updated', { agentId });
      return { ok: true };
    }),
  };
}

// Changing a campaign in a chat. Nothing changes until the user accepts a proposal.

import { html } from 'lit-html';
import type { CampaignPatch } from '../../../shared/shared.ts';
import { addProposal, type Chat, createChat, type Overlay, openModal, untilDecided } from '../../kit/kit.ts';
import { emailBook } from '../emails/emails.ts';
import { mailboxName, mailboxWith } from '../mailboxes/mailboxes.ts';
import { changedElsewhere } from './edits.ts';
import { PATCH_LABELS, valueText } from './patch-text.ts';
import { openEmailCampaign } from './place.ts';

/**
 * Opens a chat about one campaign and turns its answers into proposals. Each message goes to the
 * backend with the history and the ids of agent and campaign; a patch in the answer becomes a card
 * through renderCampaignPatchCard, and only applying that card sends the patch back to be stored.
 * The campaign is looked up once, so an id that is not in emailBook opens nothing, and the name in
 * the texts stays as it was on opening.
 */
export function openCampaignAiEditModal(campaignId: string): void {
  const campaign = emailBook.campaigns.find(({ id }) => id === campaignId);
  if (!campaign) return;
  const { name, agent_id: agentId } = campaign;
  const about = { agentId, campaignId };
  const chat: Chat = createChat({
    placeholder: 'Describe what you want to change…',
    initialMessages: [
      {
        role: 'assistant',
        content: `What would you like to modify in **${name}**? I can update the audience, goal, research plan, quota, sequence, or sending schedule. I'll show the exact change before applying it.`,
      },
    ],
    async onSend(_text, history) {
      const answer = await tarvo.emailCampaignEditChat({ ...about, history });
      if (!answer.ok) throw new Error(answer.error || 'Could not edit the campaign.');
      return answer;
    },
    // An answer without a patch, such as a question back to the user, adds no card.
    onAnswer({ patch }) {
      if (patch && typeof patch === 'object') renderCampaignPatchCard(chat, about, patch);
    },
  });
  // Closes the chat first, so that it does not cover the settings that open next.
  const editByHand = () => {
    modal.close();
    openEmailCampaign(campaignId, 'settings');
  };
  const modal: Overlay = openModal({
    id: 'campaign-ai-edit-modal',
    title: 'Edit campaign',
    subtitle: `${name} · Tell Tarvo AI what you want to modify.`,
    size: 'wide',
    sticky: true,
    ...untilDecided(() => chat),
    tools: () => html`<button class="button small" @click=${editByHand}>Edit manually</button>`,
    body: () => chat.view(),
  });
  chat.focus();
}

function renderCampaignPatchCard(
  chat: Chat,
  about: { agentId: string; campaignId: string },
  patch: CampaignPatch,
): void {
  addProposal(chat, {
    title: 'Proposed campaign change',
    rows: Object.entries(patch).map(([field, value]) => {
      // An id would tell the user nothing, so a known mailbox is shown by its name. If none is
      // found, valueText writes the value like that of other fields.
      const account = field === 'emailAccountId' && mailboxWith(value);
      return [
        PATCH_LABELS[field as keyof CampaignPatch],
        account ? mailboxName(account) : valueText(field, value),
      ];
    }),
    apply: 'Apply change',
    waiting: 'Applying…',
    // Sends the same patch object that the rows were made from, so what is applied is what was
    // shown. A refusal throws, so `true` is returned only after the change has been stored.
    async run() {
      await changedElsewhere(about.campaignId, async () => {
        const answer = await tarvo.applyEmailCampaignPatch({ ...about, patch });
        if (!answer.ok) throw new Error(answer.error || 'Could not apply this change.');
        return true;
      });
      return undefined;
    },
  });
}

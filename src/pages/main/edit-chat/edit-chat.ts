// "Edit with AI": changing an agent in a chat. Nothing changes until the user accepts a proposal. The chat is
// kept after the modal is closed, until another agent is edited.

import { html } from 'lit-html';
import type { AgentEditTurn, AgentPatch, LiveAgent } from '../../../shared/shared.ts';
import {
  addProposal,
  type Chat,
  confirmDialog,
  createChat,
  type MenuItem,
  openModal,
  untilDecided,
} from '../../kit/kit.ts';
import { proposeSchedules, showSchedules } from '../automation/automation.ts';
import { readAgent, readAgents, state } from '../state.ts';
import { patchRows } from './patch-rows.ts';
import { type EditTexts, editTexts } from './texts.ts';

export function editWithAiItem(agent: LiveAgent): MenuItem {
  return { label: 'Edit with AI', icon: 'sparkle', run: () => openAiEditModal(agent) };
}

/** The chat that is kept. */
let kept: { agentId: string; chat: Chat } | undefined;

interface EditOptions {
  /** Starts a new chat. */
  fresh?: boolean;
  /** For an agent without a set-up page: opens the form to change it by hand. */
  byHand?(): void;
}

export function openAiEditModal(agent: LiveAgent, { fresh = false, byHand }: EditOptions = {}): void {
  const { id } = agent;
  const texts = editTexts(agent);
  if (fresh || kept?.agentId !== id) kept = { agentId: id, chat: startChat(agent, texts) };
  const { chat } = kept;

  const startOver = async () => {
    const question = 'Start a new conversation? This clears the current chat.';
    if (await confirmDialog(question, { danger: true, yes: 'New chat' }))
      openAiEditModal(agent, { fresh: true, byHand });
  };
  const editByHand = () => {
    modal.close();
    if (byHand) byHand();
    else tarvo.openOnboarding(id);
  };
  const modal = openModal({
    id: 'ai-edit-modal',
    title: texts.title,
    subtitle: texts.subtitle,
    size: 'wide',
    sticky: true,
    ...untilDecided(() => chat),
    tools: () => html`<button class="button small" @click=${startOver}>New chat</button>
      <button class="button small" @click=${editByHand}>Edit manually</button>`,
    body: () => chat.view(),
  });
  chat.focus();
}

function startChat(agent: LiveAgent, { opening, placeholder }: EditTexts): Chat {
  const { id: agentId } = agent;
  const chat: Chat = createChat<AgentEditTurn>({
    initialMessages: [{ role: 'assistant', content: opening }],
    placeholder,
    async onSend(_text, history) {
      const answer = await tarvo.agentEditChat({ agentId, history });
      if (!answer.ok) throw new Error(answer.error || 'Edit error');
      return answer;
    },
    onAnswer({ patch, automationChanges, automationView, automationCatalog }) {
      if (patch && Object.keys(patch).length > 0) addPatch(chat, agentId, patch);
      if (automationChanges) proposeSchedules(chat, automationChanges, automationCatalog, readAgents);
      if (automationView) showSchedules(chat, automationView.agentIds, automationCatalog);
    },
  });
  return chat;
}

/** The proposal is for this agent, even if the user is editing another one when they accept it. */
function addPatch(chat: Chat, agentId: string, patch: AgentPatch): void {
  const hasNewVoice = 'personaBio' in patch || 'productDesc' in patch;
  addProposal(chat, {
    title: 'Proposed change',
    rows: patchRows(patch, state.agentsMap.get(agentId)),
    apply: 'Apply change',
    waiting: hasNewVoice ? 'Applying & regenerating voice profile…' : 'Applying…',
    async run() {
      const answer = await tarvo.applyAgentPatch({ agentId, patch });
      if (!answer.ok) throw new Error(answer.error || 'Failed');
      await readAgent(agentId);
      return answer.warning;
    },
  });
}

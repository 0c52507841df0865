// Links to other agents: one that writes to promising commenters, and one that replies to people before they
// get a message.

import { html, nothing } from 'lit-html';
import { type LiveAgent, normHandle } from '../../shared/shared.ts';
import { alertDialog, workButton } from '../kit/kit.ts';
import { answered } from './answers.ts';
import { answer, editor } from './editor.ts';
import type { OwnControl } from './questions.ts';
import { persistOnboarding } from './saving.ts';

let agents: LiveAgent[] = [];
let created = '';
let draw = () => {};

/** Loads the choices for both lists. If there are none, or loading fails, the existing links are kept. */
export async function loadCompanions(redraw = draw): Promise<void> {
  draw = redraw;
  agents = await tarvo.getAgents().catch(() => agents);
  draw();
}

const others = (isWanted: (agent: LiveAgent) => boolean) =>
  agents.filter((agent) => agent.id !== editor.agent.agentId && isWanted(agent));

type Option = [id: string, name: string];

function picker(id: string, options: Option[], linked: string, choose: (id: string) => void) {
  // A linked agent that is missing in the list stays selected until the user chooses another one.
  const all = options.some(([option]) => option === linked)
    ? options
    : [...options, [linked, 'Linked agent'] as Option];
  return html`<select class="select" id=${id} @change=${({ target }: Event) => choose((target as HTMLSelectElement).value)}>
    ${all.map(([value, name]) => html`<option value=${value} .selected=${value === linked}>${name}</option>`)}
  </select>`;
}

export const redditDmControl: OwnControl = ({ name, question: { id } }) => {
  const candidates = others(({ platform }) => platform === 'reddit-dm');
  const linked = editor.agent.linkedRedditDmAgentId ?? '';
  const options: Option[] = [
    ['', 'Do not research commenters for DMs'],
    ...candidates.map((agent): Option => [agent.id, agent.personaName || 'Reddit DM agent']),
  ];
  return html`${picker(id, options, linked, (agentId) => answer(name, agentId))}
    ${!linked && candidates.length === 0 ? offer() : nothing}
    <p class="hint" id="rd-post-dm-create-status" role="status">${created}</p>`;
};

const offer = () => html`<div class="well" id="rd-post-dm-missing">
  <p><b>You don’t have a Reddit DM agent yet. Want one?</b></p>
  <p class="hint">
    It starts paused, with a starter audience and low limits. Nothing is researched or sent until you review it and
    press Start.
  </p>
  ${workButton({
    id: 'btn-create-rd-dm-companion',
    label: 'Create paused Reddit DM agent',
    waiting: 'Creating...',
    look: 'small',
    run: create,
  })}
</div>`;

async function create(): Promise<void> {
  created = '';
  // Includes communities that are typed but not saved yet, since the other agent gets them too.
  const { subreddits } = answered(editor.agent, 'targeting');
  Object.assign(editor.agent, { subreddits });
  try {
    const saved = await persistOnboarding();
    if (!saved.ok) throw new Error(saved.error || 'Save this agent first.');
    const answered = await tarvo.ensureRedditDmCompanion(editor.agent.agentId);
    if (!answered.ok) throw new Error(answered.error);
    const { agentName, linkedRedditDmAgentId } = answered;
    answer('linkedRedditDmAgentId', linkedRedditDmAgentId);
    await loadCompanions();
    created = answered.created
      ? `${agentName} was created, linked, and left paused. You can edit its audience and fit settings from Agents.`
      : `${agentName} already existed for this brand, so Tarvo AI linked it instead of creating a duplicate.`;
  } catch (error) {
    created = (error as Error).message || 'Could not create the Reddit DM agent.';
  }
  draw();
}

/** Finished agents that reply from the same account as this one. */
function replyAgents(): LiveAgent[] {
  const account = normHandle(editor.agent.twitterHandle);
  return others(
    ({ platform, onboardingComplete, twitterHandle }) =>
      account !== '' &&
      onboardingComplete === true &&
      (platform === 'twitter' || platform === 'twitter-reply') &&
      normHandle(twitterHandle) === account,
  );
}

/** If there is only one reply agent, the user need not choose. */
const linkedReplyAgent = () => {
  const [first, ...more] = replyAgents();
  return editor.agent.linkedTwitterReplyAgentId || (first && more.length === 0 ? first.id : '');
};

export const xReplyControl: OwnControl = ({ name, question: { id } }) => {
  const candidates = replyAgents();
  const none =
    candidates.length > 0 ? 'Select an X Reply agent' : 'Create a daily reply agent (review every reply)';
  const options = candidates.map((agent): Option => {
    const mode = agent.approvalMode === 'manual' ? 'review' : 'automatic';
    return [agent.id, `${agent.personaName || 'X Replies'} (${mode}${agent.schedulerOn ? '' : ', paused'})`];
  });
  return picker(id, [['', none], ...options], linkedReplyAgent(), (agentId) => answer(name, agentId));
};

/**
 * Finds the agent that replies first, or plans a new one. If that is impossible, tells the user why and
 * returns false.
 */
export async function saveXRelationshipOptions(): Promise<boolean> {
  const { agent } = editor;
  const saved = await persistOnboarding();
  if (!saved.ok) return refuse(saved.error || 'Could not save your agent');
  const answered = await tarvo.configureXRelationships({
    agentId: agent.agentId,
    engage: agent.engageBeforeMessaging === true,
    follow: agent.followQualifiedProspects === true,
    linkedAgentId: linkedReplyAgent(),
  });
  if (!answered.ok) return refuse(answered.error || 'Could not set up the reply agent');
  agent.linkedTwitterReplyAgentId = answered.agent.linkedTwitterReplyAgentId ?? '';
  await loadCompanions();
  return true;
}

async function refuse(text: string): Promise<false> {
  await alertDialog(text);
  return false;
}

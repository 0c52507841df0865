// The editor for a message, with what the agent knows about the person.

import { html } from 'lit-html';
import { answerTo, type OutreachMessage, platformLabel } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import { contextFacts, contextSection, openDraftEditor } from '../queue/queue.ts';
import { state } from '../state.ts';
import { teach } from './decisions.ts';
import { INSTAGRAM_CHARS, instagramDraftError, positive } from './instagram-text.ts';
import { changeMessage, findMessage, sending } from './known-messages.ts';
import { isOpen } from './order.ts';
import { addressOf, alsoWritten } from './people.ts';
import { NOTE_CHARS } from './person.ts';
import { refreshMessages } from './refresh.ts';

/**
 * Opens the draft editor for one message, with a panel of facts about the person beside the text.
 * Message and agent are looked up once for opening, and the message again when saving, because it
 * may have changed in between. A changed text is stored first, then shown in the page's copy, and
 * then reported to the agent as feedback. The remaining functions turn loosely typed data about
 * the person into text, with fallbacks for what is missing.
 */
const TITLES: Record<OutreachMessage['actionType'], string> = {
  direct_message: 'Edit message',
  connection_request: 'Edit connection note',
  dm_reply: 'Edit inbound reply',
};

export async function editMessage(id: number): Promise<void> {
  const message = findMessage(id);
  // Undefined when either the message or its agent is gone, so the one check below covers both.
  const agent = message && state.agentsMap.get(message.agentId);
  if (!agent) return;
  // The text at the time of opening. Later reloads don't alter it, so it stays the basis for
  // deciding whether anything changed and for the feedback.
  const { agentId, actionType, relationshipSnapshot, draft: original } = message;
  const { dmMaxChars: maxChars, dmMaxWords: maxWords, productUrl } = agent;
  const isNote = actionType === 'connection_request';
  // Decides both the limit and the check. A connection note always has the limit for notes;
  // otherwise Instagram uses the agent's number, or 600 when that is missing or not above 0.
  // Elsewhere no limit is passed.
  const onInstagram = agent.platform === 'instagram-dm';
  await openDraftEditor({
    agentId,
    textId: String(id),
    title: TITLES[actionType] ?? TITLES.direct_message,
    subtitle: [agentName(agent), platformLabel(agent.platform)].join(' · '),
    label: isNote ? 'Connection note' : 'Your message',
    text: original,
    context: about(message),
    limit: isNote ? NOTE_CHARS : onInstagram ? positive(maxChars, INSTAGRAM_CHARS) : undefined,
    // A function, because the message can enter or leave the queue while the editor is open.
    note: () => (sending.queued.has(id) ? 'Its turn comes once you are done here.' : ''),
    errorOf: onInstagram
      ? (text) =>
          instagramDraftError(text, { maxChars, maxWords, productUrl, actionType, relationshipSnapshot })
      : undefined,
    async save(draft, teaches) {
      // Keeps the status from before the save. changeMessage puts a new object in the map instead
      // of altering this one, so the check for "approved" further down still sees the old status.
      const now = findMessage(id);
      if (!now || !isOpen(now)) throw new Error('This message was sent or skipped meanwhile.');
      // An unchanged text causes no request and no feedback, only the reload at the end.
      if (draft !== original) {
        const answer = await answerTo(tarvo.updateOutreachDraft({ agentId, messageId: id, draft }));
        if (!answer.ok) throw new Error(answer.error || '');
        // Also makes the page ignore a load of the messages that is still running, which could
        // otherwise bring back the old text.
        changeMessage(id, { draft, status: answer.status });
        teach(message, { action: 'edited', original, final: draft, teach: teaches });
        const { length } = original;
        const properties = {
          agent_id: agentId,
          length_delta: draft.length - length,
          original_length: length,
        };
        tarvo.trackEvent({ event: 'dm_draft_edited', properties });
        // The user has already confirmed that the message should be sent, and may still edit it. It stays
        // approved.
        if (sending.queued.has(id) && now.status === 'approved') {
          // The new text is already stored at this point, so a failure here shows a message
          // instead of throwing.
          const approved = await answerTo(tarvo.approveOutreach({ agentId, messageId: id }));
          if (approved.ok) changeMessage(id, { status: 'approved' });
          else showSimpleToast('Your change is saved, but the message has to be approved again.');
        }
      }
      void refreshMessages();
    },
  });
}

function about(message: OutreachMessage) {
  const { displayName, handle, platform, score, prospect, crossAgentWarning: earlier } = message;
  const { headline, title, bio, description, location, website, url, relationship, source, hook } = prospect;
  const profile = [headline || title, bio || description || prospect.about].filter(Boolean).join('\n');
  // Checked against null and undefined, so that a score of 0 still appears as "0/100".
  const fit = score === null || score === undefined ? '' : `${score}/100`;
  // The hook has two roles. If the message has a source context, that is the signal and the hook
  // appears as what they wrote; without one, the hook itself is the signal and the other section
  // gets an empty text.
  return html`${contextSection(displayName || handle, [addressOf(message), platformLabel(platform), fit].filter(Boolean).join(' · '))}
    ${contextSection('Why this person', message.reasoning, 'highlight')}
    ${contextSection('Profile', profile, 'quote')}
    ${contextFacts({
      Company: companyOf(prospect),
      Location: location,
      Website: website || url,
      Relationship: relationshipOf(message.relationshipSnapshot || relationship),
      Source: message.sourceType || source,
    })}
    ${contextSection('Signal that surfaced them', message.sourceContext || hook || prospect.sourceContext, 'quote')}
    ${contextSection('What they wrote there', message.sourceContext ? hook : '', 'quote')}
    ${contextSection('Previous contact warning', earlier ? contactText(earlier) : '', 'warning')}`;
}

const CONVERSATIONS: Record<string, string> = {
  no_conversation: 'No messages between you yet.',
  inbound_only: 'They wrote to you first.',
  outbound_exists: 'You have written to them before.',
};

/** The conversation as the agent saw it, without the fingerprint, which only detects changes. */
function relationshipOf(known: unknown): unknown {
  // Plain text, null and undefined pass through unchanged.
  if (typeof known !== 'object' || !known) return known;
  const { state, fingerprint: _, ...facts } = known as Record<string, unknown>;
  // hasOwn keeps a state such as "toString" from matching something every object inherits. An
  // unknown state is shown with the other facts, a known one as its sentence alone.
  return Object.hasOwn(CONVERSATIONS, String(state)) ? CONVERSATIONS[String(state)] : { state, ...facts };
}

function companyOf({ company, organization }: OutreachMessage['prospect']): unknown[] {
  // The company may be plain text or an object. { name: "A", size: 12 } becomes "A", undefined and
  // 12; plain text gives a list with one entry.
  if (typeof company !== 'object' || !company) return [company || organization];
  const { name, industry, size } = company as Record<string, unknown>;
  return [name || organization, industry, size];
}

function contactText(earlier: NonNullable<OutreachMessage['crossAgentWarning']>): string {
  const { agentName, text } = earlier;
  const what = alsoWritten(earlier) ?? 'already contacted this person';
  // With a text, a colon and the text on a new line follow; without one, a full stop: "Another
  // agent already contacted this person."
  return `${agentName || 'Another agent'} ${what}${text ? `:\n${text}` : '.'}`;
}

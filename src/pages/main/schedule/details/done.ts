// Dialogs about what agents did: a published text, a message to a person, and a run that wrote drafts.

import { html, nothing } from 'lit-html';
import { dateTimeLabel, numberText, type Overlay, openOutside, platformBrand } from '../../../kit/kit.ts';
import { showActionsPane } from '../../actions/actions.ts';
import { personName } from '../../drafts/drafts.ts';
import { openEmailOutreachTab } from '../../emails/emails.ts';
import { closeButton, type EventOf, openDetail } from './frame.ts';
import { expandableText, personLine } from './person.ts';

/**
 * The keys also decide what counts as an answer in openCompleted. Any other type is shown as a
 * published post.
 */
const TITLES: Record<string, string> = { comment: 'Comment posted', reply: 'Reply sent' };

/**
 * Draws nothing for an empty address, so callers can pass one that may not be recorded.
 */
const outside = (label: string, url: string) =>
  url ? html`<button class="button" @click=${() => openOutside(url)}>↗ ${label}</button>` : nothing;

/**
 * Falsy entries are dropped, which lets callers pass a missing model or the false of a failed
 * condition.
 */
const facts = (all: unknown[]) =>
  html`<footer class="detail-facts">${all.filter(Boolean).map((fact) => html`<span>${fact}</span>`)}</footer>`;

const said = (text: string) => html`<blockquote class="own-text">${text}</blockquote>`;

/**
 * Shows a post under the agent's name, but an answer under the name of the person who was
 * answered, with the earlier texts of the thread above the agent's own.
 */
export function openCompleted({ agentName, platform, content, context, ts }: EventOf<'completed'>): void {
  const { type, thread = [], author, postUrl, model, usage } = context;
  const isAnswer = type in TITLES;
  // The last entry of the thread is the text that was answered. It is undefined for an empty
  // thread, and the author and targetText of the context then take its place.
  const target = thread.at(-1);
  const brand = platformBrand(platform);
  const handle = isAnswer ? personName({ platform }, target?.author || author) : agentName;
  const under = !isAnswer
    ? `Posted to ${brand.name || 'platform'}`
    : target?.text || context.targetText
      ? expandableText(target?.text || context.targetText)
      : `Original ${brand.noun} not recorded`;
  // A count of 0 is treated like a missing one and shown as not recorded.
  const tokens = usage?.totalTokens;
  const modal: Overlay = openDetail({
    title: TITLES[type] ?? 'Post published',
    look: 'good',
    // The last entry already stands below the person's name, so it is left out here: of three
    // entries, the first two become sections of their own.
    body: () =>
      content
        ? html`${personLine(handle, platform, under)}
            ${thread.slice(0, -1).map(
              (node) => html`<section class="earlier">
                <h4>${node.author ? `${personName({ platform }, node.author)} · post` : 'Post'}</h4>
                ${expandableText(node.text, 140)}
              </section>`,
            )}
            ${said(content)}
            ${facts([
              agentName,
              model,
              tokens ? `${numberText(tokens)} tokens` : 'tokens not recorded',
              dateTimeLabel(ts),
            ])}`
        : html`<p class="dim">No content.</p>`,
    actions: () =>
      html`${outside(`View${brand.name ? ` on ${brand.name}` : ''}`, postUrl)} ${closeButton(() => modal)}`,
  });
}

export function openSentMessage({
  agentName,
  platform,
  title,
  content,
  context,
  ts,
}: EventOf<'outreach-sent'>): void {
  // The score may be null, which must be told apart from 0: a score of 0 is still shown as "fit
  // 0".
  const { handle, displayName, reasoning, subject, score, conversationUrl, profileUrl, sourceUrl } = context;
  const modal: Overlay = openDetail({
    title,
    look: 'good',
    // The line below the name is the reasoning, or else the subject, or else a note that nothing
    // was recorded.
    body: () => html`
      ${personLine(
        handle || displayName || 'prospect',
        platform,
        reasoning ? expandableText(reasoning) : subject || 'No research note recorded',
      )}
      ${subject ? html`<section class="earlier"><h4>Subject</h4>${expandableText(subject, 140)}</section>` : nothing}
      ${said(content)} ${facts([agentName, score !== null && `fit ${score}`, dateTimeLabel(ts)])}`,
    // The conversation is preferred; the profile is offered when there is no address for a
    // conversation.
    actions: () => html`${outside('Source thread', sourceUrl)}
      ${conversationUrl ? outside('Open conversation', conversationUrl) : outside('Open profile', profileUrl)}
      ${closeButton(() => modal)}`,
  });
}

export function openDraftingRun({ agentId, platform, title, context }: EventOf<'outreach-run'>): void {
  const { recipients, drafted, sent } = context;
  // Every recipient's button leads here. It opens the agent's list of drafts, not the draft of
  // that person.
  const toDrafts = () => {
    modal.close();
    if (platform === 'email-outreach') openEmailOutreachTab(agentId);
    else showActionsPane(agentId);
  };
  const modal: Overlay = openDetail({
    title,
    look: '',
    // A drafted count that is 0 or missing is replaced by the length of the list, so three
    // recipients without a count read "3 drafted". A missing status is shown as "draft".
    body: () => html`<h3>${drafted || recipients.length} drafted · ${sent || 0} sent</h3>
      ${recipients.length === 0 ? html`<p class="dim">No drafts recorded for this run.</p>` : nothing}
      <ul class="recipients">${recipients.map(
        ({ handle, displayName, score, status }) => html`<li><button @click=${toDrafts}>
          <b class="cut">${handle || displayName || 'prospect'}</b>
          ${score === null ? nothing : html`<span>fit ${score}</span>`}
          <span class="badge ${status === 'sent' ? 'good' : ''}">${(status || 'draft').replace('_', ' ')}</span>
        </button></li>`,
      )}</ul>`,
    actions: () => closeButton(() => modal),
  });
}

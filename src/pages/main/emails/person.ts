// The left side of an e-mail: the recipient, how reliable the address is, and why this person was chosen.

import { html, nothing } from 'lit-html';
import { EMAIL_SOURCES, type EmailQueueItem } from '../../../shared/shared.ts';
import { openOutside } from '../../kit/kit.ts';
import { mailboxes, openMailboxes } from '../mailboxes/mailboxes.ts';
import { age } from '../queue/queue.ts';
import { setUiState, uiStateOf } from './edits.ts';
import { isFollowUp } from './order.ts';
import { addressLine } from './recipient.ts';
import { sequenceSteps } from './steps.ts';

/**
 * Maps a source id to its button text, using the full label where a source has no short one. The
 * spread comes last, so an entry in EMAIL_SOURCES with the same id would replace the one above it.
 */
const EMAIL_SOURCE_LABELS: Record<string, string> = {
  'csv-list': 'Your list',
  ...Object.fromEntries(
    Object.entries(EMAIL_SOURCES).map(([id, { label, shortLabel = label }]) => [id, shortLabel]),
  ),
};

/** How an address was found, with a short form for some, and how reliable it is. */
const EMAIL_METHODS: Record<string, { phrase: string; short?: string; tone?: 'good' | 'waiting' | 'bad' }> = {
  mailto: { phrase: 'found on their site' },
  scraped: { phrase: 'found on their site' },
  'pattern-name': {
    phrase: 'guessed from their name (domain accepts mail)',
    short: 'guessed from name',
    tone: 'bad',
  },
  pattern: { phrase: 'guessed role address', tone: 'bad' },
  enrichment: { phrase: 'found via enrichment lookup', short: 'via enrichment', tone: 'waiting' },
  manual: { phrase: 'set by you', tone: 'good' },
  csv: { phrase: 'from your imported list' },
};

/**
 * In percent, and compared after rounding: a confidence of 0.796 becomes 80 and counts as good.
 */
const SURE = 80;

/**
 * The own-property check keeps inherited names such as "constructor" from being taken for a
 * method. An unknown or absent method gives undefined, which the callers replace with an empty
 * object.
 */
const methodOf = ({ emailMethod }: EmailQueueItem) =>
  emailMethod && Object.hasOwn(EMAIL_METHODS, emailMethod) ? EMAIL_METHODS[emailMethod] : undefined;

/**
 * The current row also gets the score, links and evidence. The address can be edited only if the
 * row is current and mayEdit is set, while the sequence steps of a follow-up need mayEdit alone.
 */
export function person(email: EmailQueueItem, isCurrent: boolean, mayEdit: boolean) {
  const { to, score, reasoning, sentAt, createdAt } = email;
  const name = to.name || to.company || to.email || '';
  // Without a personal name the company already serves as the heading, so it is not repeated
  // beside it.
  const company = name === to.company ? '' : to.company;
  // Other rows leave out the location to stay short, unless there is no company to show in its
  // place.
  const place = [company, isCurrent || !company ? to.location : ''].filter(Boolean).join(', ');
  return html`<div class="answered">
    <header><b class="cut" data-tip=${name}>${name}</b>${
      place ? html`<span class="cut" data-tip=${place}>${place}</span>` : nothing
    }${isCurrent || (isFollowUp(email) && !mayEdit) ? stepLabel(email, mayEdit) : nothing}<time>${age(Date.parse(sentAt ?? createdAt))}</time></header>
    ${addressLine(email, mayEdit && isCurrent)} ${confidence(email)}
    ${sender(email, isCurrent)}
    ${isCurrent && score !== null ? html`<p class="fit"><b>${score}/100</b> ${reasoning}</p>` : nothing}
    ${isCurrent ? html`${links(email)} ${evidence(email)}` : nothing}
    ${isFollowUp(email) && mayEdit ? sequenceSteps(email) : nothing}
  </div>`;
}

/** Shown on every row, so that a user with two mailboxes notices a wrong one before sending many e-mails. */
function sender({ fromEmail, status }: EmailQueueItem, isCurrent: boolean) {
  // A missing sender is reported on every row except for sent e-mails, where it no longer matters.
  // Only the current row offers the button that opens the mailboxes.
  if (!fromEmail) {
    if (status === 'sent') return nothing;
    const add = html`: <button class="link" @click=${openMailboxes}>add one</button>`;
    return html`<p class="sender waiting">No mailbox to send from${isCurrent ? add : nothing}</p>`;
  }
  // With a single mailbox the sender can hardly be wrong, so only the current row names it.
  if (!isCurrent && mailboxes().length < 2) return nothing;
  return html`<p class="sender cut" data-tip=${fromEmail}>From ${fromEmail}</p>`;
}

/** The e-mail's position in its sequence. After the first e-mail, the person no longer counts as new. */
function stepLabel({ sequenceStep, totalSteps }: EmailQueueItem, mayEdit: boolean) {
  // Steps count from 0 in the data and from 1 on the page: sequenceStep 1 with totalSteps 4 gives
  // "Step 2 of 4".
  const step = totalSteps > 1 ? `Step ${sequenceStep + 1} of ${totalSteps}` : `Step ${sequenceStep + 1}`;
  // A first e-mail is labelled only when follow-ups are planned and it can still be edited;
  // otherwise the text is empty and no label is drawn.
  const text = sequenceStep > 0 ? step : totalSteps > 1 && mayEdit ? 'New prospect' : '';
  return text ? html`<span class="step">${text}</span>` : nothing;
}

function confidence(email: EmailQueueItem) {
  const { emailConfidence } = email;
  // The short form falls back to the phrase. For an unknown method both stay undefined and are
  // filtered out below.
  const { phrase, short = phrase, tone: methodTone } = methodOf(email) ?? {};
  // Null means that no confidence is known, which differs from 0: that is shown as "0% confident".
  const percent = emailConfidence === null ? undefined : Math.round(emailConfidence * 100);
  const parts = [percent === undefined ? '' : `${percent}% confident`, short].filter(Boolean);
  if (parts.length === 0) return nothing;
  // The method's own tone wins over the number, so a guessed role address stays "bad" even at 95%.
  // Only methods without a tone, such as "scraped", are coloured by the percentage, and without a
  // percentage the dot gets no tone.
  const tone = methodTone ?? (percent === undefined ? '' : percent >= SURE ? 'good' : 'waiting');
  return html`<p class="confidence"><i class="dot ${tone}"></i>${parts.join(' · ')}</p>`;
}

function links({ to, source, sourceUrl, research }: EmailQueueItem) {
  const { linkedinUrl } = research;
  // Only for the label, which drops the scheme and trailing slashes. The link itself keeps the
  // given scheme, or gets https when there is none.
  const domain = to.domain?.replace(/^https?:\/\//i, '').replace(/\/+$/, '');
  const all: [label: string, url: unknown][] = [
    [(source && EMAIL_SOURCE_LABELS[source]) || source || 'Source', sourceUrl],
    ['LinkedIn', linkedinUrl],
    [domain ?? '', to.domain && (/^https?:\/\//i.test(to.domain) ? to.domain : `https://${to.domain}`)],
  ];
  // The research values are not typed, so anything that is not a non-empty string is dropped here
  // before it can become a link.
  const there = all.filter(([label, url]) => label && typeof url === 'string' && url);
  if (there.length === 0) return nothing;
  return html`<p class="links">${there.map(([label, url]) => outsideLink(label, String(url)))}</p>`;
}

/** A link that opens in the user's own browser. */
function outsideLink(label: string, url: string) {
  return html`<button class="link" data-tip=${url} @click=${() => openOutside(url)}>${label} ↗</button>`;
}

interface Evidence {
  text?: string;
  url?: string;
}

/** What the agent found out about the person. Collapsed until the user opens it. */
function evidence(email: EmailQueueItem) {
  const { id, to, research } = email;
  // The cast checks nothing at run time. The array test and the filter therefore have to cope with
  // other shapes, null entries and entries without text.
  const found = (
    Array.isArray(research.personEvidence) ? (research.personEvidence as Evidence[]) : []
  ).filter((one) => one?.text);
  const { phrase } = methodOf(email) ?? {};
  // The agent's own explanation comes first. Otherwise a sentence is built from the full phrase,
  // not the short form: "csv" gives "Address from your imported list."
  const choice = research.emailChoice ? String(research.emailChoice) : phrase && `Address ${phrase}.`;
  if (!choice && found.length === 0) return nothing;
  return html`<details
    ?open=${uiStateOf(id).showsReasons}
    @toggle=${(event: Event) => keepOpen(id, 'showsReasons', event)}
  >
    <summary>${to.name ? `Why ${to.name}?` : 'Why this address?'}</summary>
    ${choice ? html`<p>${choice}</p>` : nothing}
    ${found.map(({ text, url }) => html`<p>${text} ${url ? outsideLink('source', url) : nothing}</p>`)}
  </details>`;
}

/** Remembers whether the user has opened or closed an element. */
export function keepOpen(id: string, what: 'showsReasons' | 'showsEarlier', event: Event): void {
  const { open } = event.currentTarget as HTMLDetailsElement;
  // The toggle event also fires when drawing sets the open attribute. Comparing first avoids
  // storing the same value and notifying all listeners again; an absent value counts as closed.
  if ((uiStateOf(id)[what] ?? false) !== open) setUiState(id, { [what]: open });
}

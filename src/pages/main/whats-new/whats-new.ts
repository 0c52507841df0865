// The modal with the changes in each release. It opens automatically once after an update.

import { html, nothing } from 'lit-html';
import { dayText, emptyState, icon, openModal, openOutside, openOverlays } from '../../kit/kit.ts';
import shipped from './whats-new.json' with { type: 'json' };
import './whats-new.css';

/**
 * Shows the shipped release notes in a modal and remembers in `localStorage` the newest version
 * the user has seen. That version, compared with the first entry, decides whether the modal opens
 * by itself and whether `hasNews` reports something new. Opening the modal by any route marks the
 * newest version as seen and tells the listener.
 */
interface WhatsNewEntry {
  version?: string;
  /** YYYY-MM-DD */
  date?: string;
  title?: string;
  tag?: string;
  highlights?: string[];
  media?: { type?: string; src?: string; alt?: string }[];
  link?: { url?: string; label?: string };
}

/** Newest first. */
const entries: WhatsNewEntry[] = shipped;
/**
 * Undefined if there are no entries or the first has no version; then nothing counts as new.
 */
const latest = entries[0]?.version;
const SEEN_KEY = 'whatsNewSeen';
/** The welcome tour comes first: it opens about 400 ms after the page has loaded. */
const OPEN_AFTER = 900;

/**
 * Null means that nothing was ever stored.
 */
let seen = localStorage.getItem(SEEN_KEY);
let tellSeen = () => {};

export function startWhatsNew(): void {
  if (!latest || seen === latest) return;
  if (seen === null) {
    // A new installation has no earlier version to compare with.
    markSeen();
    return;
  }
  setTimeout(() => {
    // Checked when the timer fires, not when it is set. If another overlay is open, the version
    // stays unseen, so the news dot remains and the next page load tries again.
    if (openOverlays().length === 0) openWhatsNew();
  }, OPEN_AFTER);
}

export function hasNews(): boolean {
  return latest !== undefined && seen !== latest;
}

/**
 * Holds one listener; a second call replaces the first.
 */
export function onNewsSeen(listener: () => void): void {
  tellSeen = listener;
}

export function openWhatsNew(): void {
  openModal({
    id: 'whats-new-modal',
    title: "What's New",
    body: () =>
      entries.length > 0
        ? html`<div class="whats-new">${entries.map(article)}</div>`
        : emptyState({ text: 'Nothing new yet. Check back soon.' }),
  });
  // Without a version there is nothing to remember, and an empty string would be stored.
  if (latest) markSeen();
  tarvo.trackEvent({ event: 'whats_new_opened', properties: { version: latest ?? null } });
}

function markSeen(): void {
  // Updated before `tellSeen`, because the listener draws from `hasNews`, which reads this
  // variable.
  seen = latest ?? null;
  localStorage.setItem(SEEN_KEY, latest ?? '');
  tellSeen();
}

/**
 * Keys are in lower case to match the lowered tag; other tags get a badge without a tone.
 */
const TONES: Record<string, string> = { new: 'waiting', fixed: 'good' };

function article({ version, date, title = '', tag, highlights = [], media = [], link }: WhatsNewEntry) {
  // Missing parts are dropped together with the separator, so a version without a date gives just
  // "v" and its number.
  const meta = [version && `v${version}`, date && dayText(date)].filter(Boolean).join(' · ');
  const url = link?.url;
  return html`<article>
    <h3>${title}${tag ? html`<span class="badge ${TONES[tag.toLowerCase()] ?? ''}">${tag}</span>` : nothing}</h3>
    <p class="faint">${meta}</p>
    ${highlights.length > 0 ? html`<ul>${highlights.map((point) => html`<li>${point}</li>`)}</ul>` : nothing}
    ${media.map(({ type, src, alt }) => {
      if (!src) return nothing;
      return type === 'video'
        ? html`<video src=${src} controls loop muted playsinline></video>`
        : html`<img src=${src} alt=${alt ?? ''} loading="lazy" />`;
    })}
    ${
      url
        ? html`<button class="button small" @click=${() => openOutside(url)}>${link.label || 'Read the announcement →'}${link.label ? icon('external') : nothing}</button>`
        : nothing
    }
  </article>`;
}

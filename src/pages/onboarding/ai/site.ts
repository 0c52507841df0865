// The step that asks for the product's address, so that the user need not describe what its site already
// says.

import { html, nothing } from 'lit-html';
import { answerTo, type KeptSite, type ScrapedSite, several } from '../../../shared/shared.ts';
import { icon } from '../../kit/kit.ts';
import { adoptCompany, adoptedCompany, dropCompany } from '../company.ts';
import { editor } from '../editor.ts';
import type { Step } from '../steps.ts';

/**
 * The most characters of the description that the result card shows.
 */
const LONGEST_ABOUT = 280;

/**
 * Kept outside the step, so the typed text survives each redraw. It is untrimmed; the code that
 * compares or sends it trims it first.
 */
let address = '';
let isReading = false;
/** Shown once. With the next click, the set-up continues without the site. */
let warning = '';
let draw = () => {};

export function siteStep(redraw: () => void): Step {
  draw = redraw;
  return {
    key: 'site',
    label: 'Your Company',
    eyebrow: '✦ AI build · Step 1 of 4',
    title: () => "Let's find your company",
    subtitle: () =>
      'Drop in your website and Tarvo reads the homepage to learn what you do. Everything after this gets shaped around it.',
    body,
    next: { label, canPress: () => !isReading, press },
    // When a set-up is resumed, the address is already stored.
    enter() {
      // Fills only an empty field, so an address typed earlier stays when the user comes back to
      // the step.
      address ||= editor.agent.scrapedSite?.requestedUrl ?? '';
    },
  };
}

/** The last company is loaded later, and must not replace what the user has already typed. */
export async function offerCompany(): Promise<void> {
  // Passed as a function so that the field can be checked at a later moment than this call: typed
  // text or a running read then speaks against adopting.
  const seeds = await adoptCompany(() => !address.trim() && !isReading);
  if (!seeds) return;
  // An empty stored address counts as missing here, so the seed's address is used instead.
  address = editor.agent.scrapedSite?.requestedUrl || seeds.siteUrl;
  const properties = { has_site: Boolean(seeds.siteUrl), has_persona: Boolean(seeds.generatedPersona) };
  tarvo.trackEvent({ event: 'onboarding_company_reused', properties });
  draw();
}

function label(): string {
  if (isReading) return 'Reading your site…';
  if (!warning) return 'Continue →';
  return address.trim() ? 'Continue anyway →' : 'Continue without it →';
}

/**
 * Returns true when the set-up may go on. A missing address or a failed read sets the warning and
 * returns false, and the next click passes because of that warning.
 */
async function press(): Promise<boolean> {
  const { agent } = editor;
  editor.siteDescribedAs = undefined;
  const url = address.trim();
  // This address was already read, so it is not fetched again. Apart from outer spaces the texts
  // must match exactly: "acme.com" and "acme.com/" are two addresses.
  if (url && agent.scrapedSite?.requestedUrl === url) return true;
  // An empty field needs no warning when a company was adopted, since its data is already in the
  // agent.
  if (warning || (!url && adoptedCompany())) {
    // Nothing is known about this company, so the data of the former one is cleared.
    if (!adoptedCompany()) agent.scrapedSite = null;
    return true;
  }
  if (!url) {
    warning = 'Enter your website so Tarvo knows what you do. Click again to skip.';
    return false;
  }
  // Set before drawing, so that the button is disabled and the field read-only during the read. It
  // also keeps offerCompany() from replacing the address meanwhile.
  isReading = true;
  draw();
  const answer = await answerTo(tarvo.scrapeProductSite(url));
  isReading = false;
  if (answer.ok) {
    // The address as typed goes last, so it wins over any field of that name in the answer.
    // press() and body() compare the field with it.
    agent.scrapedSite = { ...answer, requestedUrl: url };
    return true;
  }
  // An empty error text also gets the default. "timed out" becomes "Timed out. No problem, …".
  const reason = answer.error || 'Could not read site';
  warning = `${reason.charAt(0).toUpperCase()}${reason.slice(1)}. No problem, you can describe it in the chat instead.`;
  draw();
  return false;
}

function type({ target }: InputEvent): void {
  address = (target as HTMLInputElement).value;
  // The adopted company belongs to its stored address, so it is dropped once the field differs. A
  // space added at the end does not count as a change.
  if (adoptedCompany() && address.trim() !== (editor.agent.scrapedSite?.requestedUrl ?? '')) dropCompany();
  // With the warning gone, the next click reads the new address instead of skipping the site.
  warning = '';
  draw();
}

function useAnother(): void {
  dropCompany();
  address = '';
  warning = '';
  draw();
  // Comes after the redraw, so that the user can type the other address at once.
  document.getElementById('ai-site-url')?.focus();
}

function body() {
  const { scrapedSite } = editor.agent;
  // A site that was read is shown only while the field still holds its address; an adopted company
  // is shown regardless.
  const isShown = adoptedCompany() || (scrapedSite && scrapedSite.requestedUrl === address.trim());
  return html`<div class="question">
      <label class="label" for="ai-site-url">Website</label>
      <input
        class="input"
        id="ai-site-url"
        type="url"
        placeholder="yourcompany.com"
        spellcheck="false"
        autofocus
        ?readonly=${isReading}
        .value=${address}
        @input=${type}
        @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && document.getElementById('ai-next-site')?.click()}
      />
      ${warning ? html`<p class="remark waiting" id="ai-site-error" role="alert">${icon('warn')} ${warning}</p>` : nothing}
      <p class="hint">Homepage only. No login, nothing stored on our servers.</p>
    </div>
    ${
      isReading
        ? html`<p class="remark" role="status"><span class="spinner"></span>Opening ${address.trim()} and reading what it says. Some sites take a few seconds.</p>`
        : nothing
    }
    ${isShown && !isReading ? found(scrapedSite) : nothing}`;
}

function found(site?: ScrapedSite | KeptSite | null) {
  const { productDesc } = editor.agent;
  // The site's own description comes first; the stored product description stands in only for an
  // adopted company. If both are empty, the card says so.
  const about = (site?.description || (adoptedCompany() && productDesc) || '').slice(0, LONGEST_ABOUT);
  // Takes just the number of headings, which is 0 when there is no site or no list.
  const { length = 0 } = site?.headings ?? [];
  const size = `${site?.bodyText.length ?? 0} chars read · ${several(length, 'heading')}`;
  return html`<section class="card site" id="ai-site-result">
    <h2>${site?.title || adoptedCompany()?.personaName || site?.url}</h2>
    <p class="dim">${about || '(no description)'}</p>
    <footer>
      <span class="faint">${adoptedCompany() ? 'Saved from your last agent' : size}</span>
      ${
        adoptedCompany()
          ? html`<button type="button" class="link" id="ai-site-change" @click=${useAnother}>Use a different company</button>`
          : nothing
      }
    </footer>
  </section>`;
}

// The product's address, and the ideal customer's profile that is generated from its site.

import { html, nothing } from 'lit-html';
import { type IcpProfile, messageOf, ownNotes } from '../../shared/shared.ts';
import { alertDialog } from '../kit/kit.ts';
import { isSame, searchWordsOf, skillOf } from './answers.ts';
import { change, editor, typeAddress } from './editor.ts';
import type { OwnControl } from './questions.ts';

/**
 * Initial value of `status`, and the value `cancelSiteRead` puts back. A read replaces it with its
 * progress text, then with a success or failure text.
 */
const NOT_ASKED =
  'We read your site and build a rich targeting profile: who to look for, the words they tweet, the words in their bios, and what disqualifies someone.';

/**
 * While true, the address is read-only and both buttons that start a read are disabled.
 */
let isRunning = false;
/** Counts how often a site was read, so that results for an earlier address are ignored. */
let latest = 0;
let status = NOT_ASKED;
let draw = () => {};

/**
 * Until this is called, `draw` does nothing, so progress and results of a read would not appear by
 * themselves.
 */
export function startProduct(redraw: () => void): void {
  draw = redraw;
}

/** Called when the user discards the address while its site is being read. */
export function cancelSiteRead(): void {
  // The running request is not aborted. Raising the count makes its answer stale: a read started
  // as 4 finds `latest` at 5 and returns early. It then never reaches its own reset, so
  // `isRunning` has to be cleared here.
  latest++;
  isRunning = false;
  status = NOT_ASKED;
}

/**
 * `??` keeps an emptied field empty: a typed '' counts as the address and does not fall back to
 * the stored one.
 */
const address = () => (editor.typedAddress ?? editor.agent.productUrl ?? '').trim();

/**
 * The field uses the same fallback as `address`, but untrimmed, so that the text is not altered
 * under the user's cursor.
 */
export const productControl: OwnControl = ({
  question: { id, placeholder = '' },
}) => html`<div class="joined-row">
    <input
      class="input"
      id=${id}
      type="url"
      placeholder=${placeholder}
      spellcheck="false"
      ?readonly=${isRunning}
      .value=${editor.typedAddress ?? editor.agent.productUrl ?? ''}
      @input=${({ target }: InputEvent) => typeAddress((target as HTMLInputElement).value)}
    />
    <button type="button" class="button" id="btn-generate-icp" ?disabled=${isRunning} aria-busy=${isRunning} @click=${generateIcpFromUrl}>
      ${isRunning ? 'Analyzing…' : 'Analyze my product →'}
    </button>
  </div>
  <p class="hint" id="dm-icp-status" role="status">${status}</p>
  ${editor.agent.icpProfile ? preview(editor.agent.icpProfile) : nothing}`;

async function generateIcpFromUrl(): Promise<void> {
  const productUrl = address();
  // Checked before any state changes, so a refused address leaves the status and a shown profile
  // as they were.
  if (!productUrl.includes('.')) return alertDialog('Please enter your product or service URL first.');
  const { agent } = editor;
  const platform = skillOf(agent);
  // Taken before the request. After the wait, only the call that still holds the newest number may
  // change anything.
  const own = ++latest;
  isRunning = true;
  status = 'Reading your site and building your targeting profile… (~20s)';
  draw();
  const wishes = { userIcpHint: ownNotes(agent), messageGoal: agent.messageGoal ?? '' };
  try {
    const answer = await tarvo.generateIcpProfile({ productUrl, ...wishes, platform });
    // A stale call leaves `isRunning` alone, because by now it may belong to a newer read.
    if (own !== latest) return;
    if (answer.ok) take(answer.icpProfile, answer.scrapedSite, productUrl);
    else status = failed(answer.error);
  } catch (error) {
    if (own !== latest) return;
    const message = messageOf(error) || 'unknown';
    tarvo.trackEvent({ event: 'onboarding_icp_failed', properties: { error_type: message.slice(0, 100) } });
    status = failed(message);
  }
  isRunning = false;
  draw();
}

const failed = (error = '') =>
  `Couldn't analyze that site (${error || 'unknown error'}). You can still describe your ideal customer below and continue.`;

function take(icpProfile: IcpProfile, site: { url?: string; title?: string }, typed: string): void {
  const { agent } = editor;
  // The address reported by the read wins over the typed one, so the stored address can differ
  // from what the user entered.
  const productUrl = site?.url || typed;
  const words = searchWordsOf(agent);
  // The user's own words are kept. Words that were generated for another product are replaced.
  const isOther = productUrl !== agent.productUrl && isSame(agent[words], agent.icpProfile?.searchKeywords);
  // Typed text counts as well as stored entries, but neither counts if the stored words came from
  // another product's profile.
  const hasWords = !isOther && Boolean(editor.typed[words]?.trim() || agent[words]?.length);
  const hasNotes = ownNotes(agent) !== '';
  // Fields show typed text before stored values. Without clearing it, the old text would hide the
  // generated values.
  editor.typedAddress = undefined;
  if (!hasNotes) delete editor.typed.icpDescription;
  if (!hasWords) delete editor.typed[words];
  // Spreading `false` adds nothing, so a setting the user filled in is missing from the change and
  // stays untouched.
  change({
    productUrl,
    icpProfile,
    ...(!hasNotes && { icpDescription: icpProfile.expandedDescription }),
    ...(!hasWords && { [words]: icpProfile.searchKeywords }),
  });
  tarvo.trackEvent({
    event: 'onboarding_icp_generated',
    properties: {
      keywords_count: icpProfile.searchKeywords.length,
      queries_count: icpProfile.peopleSearchQueries.length,
      has_product_url: true,
    },
  });
  status = `Profile built from ${site?.title || productUrl}. Review it below — regenerate after editing your notes if needed.`;
}

/**
 * Lines whose list is absent or empty are left out, label included.
 */
function preview(profile: IcpProfile) {
  const lines: [label: string, items?: string[]][] = [
    ['They tweet about', profile.searchKeywords],
    ['Their bios say', profile.peopleSearchQueries],
    ['Good signs', profile.positiveSignals],
    ['Disqualifiers', profile.negativeSignals],
    ['Archetypes', profile.examplePersonas],
  ];
  return html`<section class="well profile" id="dm-icp-preview">
    <header>
      <h3>Your targeting profile</h3>
      <button type="button" class="link" id="dm-icp-regen" ?disabled=${isRunning} @click=${generateIcpFromUrl}>Regenerate</button>
    </header>
    <p>${profile.expandedDescription}</p>
    ${lines.map(([label, items]) => (items?.length ? html`<p><b>${label}:</b> ${items.join(' · ')}</p>` : nothing))}
  </section>`;
}

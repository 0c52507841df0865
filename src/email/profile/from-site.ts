// Creates a business profile from a company's own web site. The user checks it before it is stored.

import {
  type Llm,
  material,
  PRACTICAL_FACTS,
  parseTaggedBlock,
  readJsonObject,
  type ScrapeSite,
} from '../../generation/generation.ts';
import {
  EMAIL_TONE,
  HOSTED,
  type IpcResult,
  isRecord,
  MIN_DESCRIPTION,
  type ProfileFields,
  type ScrapedSite,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';

/**
 * The caller supplies the model and the scraper, so this module opens no connection of its own.
 */
export interface SiteServices {
  llm: Llm;
  scrapeSite: ScrapeSite;
}

/**
 * The scrape result once its `ok` has been checked. describe and withoutModel need only its
 * contents.
 */
type Site = Omit<ScrapedSite, 'ok'>;
/**
 * Partial because a draft has just the fields in TEXTS, allowRoleAddresses and productUrl. Others,
 * such as the signature, are left to the user.
 */
type Drafted = Partial<ProfileFields>;

/**
 * In characters. It limits only the description that withoutModel copies from the page, not one
 * that the model wrote.
 */
const MAX_FALLBACK = 600;

/**
 * Asks the model up to twice, then falls back to the page's own texts. Nothing is stored here.
 * Errors thrown by scrapeSite or llm are not caught, so the caller has to turn them into an
 * answer.
 */
export async function profileFromSite(
  host: Pick<Host, 'session' | 'trackEvent'>,
  { llm, scrapeSite }: SiteServices,
  address: string,
): Promise<IpcResult<{ profile: Drafted }>> {
  // Without `?? ''`, a missing address would be looked up as the word "undefined".
  const site = await scrapeSite(String(address ?? '').trim());
  if (!site.ok) {
    return { ok: false, error: `Could not read that website: ${site.error || 'site unavailable'}` };
  }
  // Both attempts use the same settings. Each call starts a new conversation, so the second one
  // does not see the first answer and must get the page content again.
  const ask = async (system: string, user: string) => {
    const wishes = { provider: HOSTED, maxTokens: 1_100, temperature: 0.3 };
    const config = host.session.withTarvoAi(wishes, 'outreach_profile_generation');
    const messages = [
      { role: 'system' as const, content: system },
      { role: 'user' as const, content: user },
    ];
    return readProfile(await llm(messages, config));
  };

  const context = material(describe(site));
  let profile = await ask(SYSTEM, context);
  // Runs only if the first answer could not be read or lacked a name or a long enough description.
  // A usable first answer costs one call.
  profile ??= await ask(
    `${SYSTEM}\nReturn only the tagged JSON. Every field must be present.`,
    `Create the profile now from this website content:\n${context}`,
  );
  // Two unusable answers lead here. If the page has enough text, both events are sent, first the
  // one for the fallback and then the general one; if not, neither is.
  if (!profile) {
    profile = withoutModel(site);
    if (!profile) return { ok: false, error: SAYS_TOO_LITTLE };
    host.trackEvent('outreach_profile_generated_fallback', { reason: 'invalid_ai_shape' });
  }
  host.trackEvent('outreach_profile_generated', { has_proof_points: Boolean(profile.proofPoints) });
  // The address comes from the scraper and is set last. readProfile never copies a productUrl from
  // the model's answer.
  return { ok: true, profile: { ...profile, productUrl: site.url } };
}

/**
 * Parts without text are left out together with their label, so the model sees no empty
 * "Description:". A page without headings gives an empty join, which is dropped in the same way.
 */
const describe = ({ url, title, ogSiteName, description, headings, bodyText, practical = '' }: Site) =>
  [
    ['URL', url],
    ['Title', title],
    ['Site name', ogSiteName],
    ['Description', description],
    ['Headings', headings.join(' | ')],
    ['Page text', bodyText],
    ['Footer, and pages on prices and visits', practical],
  ]
    .filter(([, text]) => text)
    .map(([name, text]) => `${name}: ${text}`)
    .join('\n');

/**
 * The text fields that readProfile copies; whatever else the model returns is ignored. The names
 * must stay the same as those listed in SYSTEM. `satisfies` makes a name that ProfileFields lacks
 * a compile error.
 */
const TEXTS = [
  'businessName',
  'businessDescription',
  'proofPoints',
  'offer',
  'voiceProfile',
  'emailTone',
  'contactQualityRules',
] as const satisfies (keyof ProfileFields)[];

/** Undefined when the answer lacks an essential part. */
export function readProfile(answer: string): Drafted | undefined {
  const { value, raw } = parseTaggedBlock(answer, 'OUTREACH_PROFILE');
  // The tagged block is preferred. If its value is no object, JSON is looked for in the raw text
  // of the block, or in the whole answer when there is no raw text.
  const found = recordIn(value) ?? readJsonObject(raw ?? answer);
  // Accepts the fields directly or nested under `profile`. With neither, the empty object makes
  // all texts empty, and the check below rejects the answer instead of a property access throwing.
  const fields = recordIn(found?.profile) ?? found ?? {};
  const texts = Object.fromEntries(TEXTS.map((name) => [name, linesIn(fields[name])]));
  // Only the boolean true counts. The text "true" gives false, so shared inboxes stay excluded
  // unless the answer is unambiguous.
  const profile: Drafted = { ...texts, allowRoleAddresses: fields.allowRoleAddresses === true };
  // Only the name and the description are essential. Proof points, offer and the rest may be
  // empty, and the user can fill them in.
  const isComplete = profile.businessName && (profile.businessDescription ?? '').length >= MIN_DESCRIPTION;
  return isComplete ? profile : undefined;
}

const recordIn = (value: unknown) => (isRecord(value) ? value : undefined);

/** Models often write rules as a list. */
const linesIn = (value: unknown): string =>
  (Array.isArray(value) ? value : [value])
    .filter((line) => typeof line === 'string')
    .join('\n')
    .trim();

function withoutModel({ url, title, ogSiteName, description, bodyText }: Site): Drafted | undefined {
  // The page text is used only when there is no description. White space is collapsed before the
  // cut, so line breaks and indentation do not use up the 600 characters.
  const businessDescription = (description || bodyText).replace(/\s+/g, ' ').trim().slice(0, MAX_FALLBACK);
  if (businessDescription.length < MIN_DESCRIPTION) return undefined;
  // Titles often append a slogan: "Acme | Fresh bread" gives "Acme". A plain hyphen does not
  // split, so "Acme-Shop" stays whole.
  const name = (ogSiteName || title).split(/[|–—]/)[0].trim();
  return {
    businessName: name || new URL(url).hostname.replace(/^www\./, ''),
    businessDescription,
    proofPoints: '',
    offer: '',
    voiceProfile:
      'Be concise, specific, and grounded in public facts. Use a warm, direct tone. Avoid hype and unsupported claims.',
    emailTone: EMAIL_TONE,
    contactQualityRules: 'Prefer named, role-relevant decision-makers and public business contact details.',
    allowRoleAddresses: false,
  };
}

const SAYS_TOO_LITTLE =
  'That page did not expose enough public business information. Try a product or About page, or enter the details manually.';

/**
 * The tag and the field names are a contract with readProfile and TEXTS. Renaming one here alone
 * would make the answers unreadable or lose that field.
 */
const SYSTEM = `You create a reusable Business Profile for AI-assisted cold email outreach from a company's public website.
Return one <OUTREACH_PROFILE> JSON object with exactly these string/boolean fields:
businessName, businessDescription, proofPoints, offer, voiceProfile, emailTone, contactQualityRules, allowRoleAddresses.

Rules:
- businessDescription: 2-5 clear sentences covering product, target customer, and problem solved, with ${PRACTICAL_FACTS}.
- proofPoints: only claims that the page makes about this business. Leave out what a template has left there, such as "10,000+ happy clients" beside dummy text. Never invent customers, metrics, traction, or credentials; use an empty string if none are visible.
- offer: a concise, low-pressure value proposition or next step grounded in the site.
- voiceProfile: 3-5 short, actionable writing rules for outbound email.
- emailTone: a short phrase such as "warm and direct".
- contactQualityRules: prefer named role-relevant decision-makers and public business contact data. Forbid nothing: that is for the user.
- allowRoleAddresses: whether shared inboxes such as info@ may be written to. True only where the customers are mostly small shops or practices that have no other.
- Do not include markdown outside the tag.`;

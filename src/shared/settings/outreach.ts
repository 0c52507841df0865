// Settings of all agents that look for people and write to them, after the user's review.

import { webAddress } from '../handle.ts';
import { MAX_MESSAGES_A_DAY } from '../platforms.ts';
import type { IcpProfile, OnboardingConfig } from '../records/records.ts';
import { draftsCap } from '../run-decisions.ts';
import type { Check, Question, StepTexts } from './question.ts';
import { choice, data, notInRunConfig, number, text } from './setting.ts';

/**
 * The part that does not depend on how a message is sent; MESSAGES adds the rest for direct
 * messages. `icpProfile` is an object without options, so readProposed refuses it, and
 * `reviewDraftCap` is worked out by `draftsCap`.
 */
export const OUTREACH = {
  icpDescription: text(),
  icpProfile: data<IcpProfile | null | undefined>(undefined),
  messageGoal: text(),
  reviewDraftCap: number(10, { from: draftsCap }),
};

/**
 * Agents spread this and then override single entries below it, as linkedinOutreach does with its
 * own `dmTone`.
 */
export const MESSAGES = {
  productUrl: notInRunConfig(text()),
  ...OUTREACH,
  dmTone: text('warm and direct'),
};

export const MESSAGE_STYLE = { dmSignature: text(), dmExample: text() };

/**
 * A model may write "Include" and get `include`, but an exact program must match the spelling, or
 * the value is refused.
 */
export const LINK_MODE = choice(['earn', 'include']);

/** The first question, and the last one before the limits. Questions for a single site come in between. */
export const TARGET_QUESTIONS: Record<'productUrl' | 'icpDescription', Question> = {
  productUrl: {
    step: 'targeting',
    id: 'ob-dm-product-url',
    label: 'Your product or service URL',
    remark: '- required, the core input',
    placeholder: 'https://your-product.com',
    look: 'own',
  },
  icpDescription: {
    step: 'targeting',
    id: 'ob-dm-icp',
    label: 'Anything to add about your ideal customer?',
    remark: '(optional)',
    look: 'area',
    rows: 3,
    placeholder: "e.g. Bonus if they're in the US and are Twitter Premium users. Avoid agencies.",
    hint: 'Merged into the AI targeting profile above. Role, industry, location and interests are what tell the agent who the person is.',
  },
};

export const searchWords = (hint: string): Question => ({
  step: 'targeting',
  id: 'ob-dm-keywords',
  label: 'Search keywords',
  remark: '(optional, comma-separated)',
  look: 'line',
  placeholder: 'hydration habit, drink more water, indie hacker health',
  hint: `${hint} Auto-filled when you analyze your product.`,
});

export const MESSAGE_GOAL: Question = {
  step: 'targeting',
  id: 'ob-dm-cta',
  label: 'What should the DM achieve?',
  placeholder: "e.g. get them curious enough to try my app's free version",
};

/**
 * `start` must equal the value of a card. A model's "Professional" is stored as the card's
 * `professional`; other wording is kept as free text, since the cards are only presets for a text.
 */
export const MESSAGE_TONE: Question = {
  step: 'targeting',
  id: 'ob-dm-tone',
  label: 'Tone',
  look: 'select',
  start: 'warm and direct',
  cards: [
    { value: 'warm and direct', name: 'Warm & direct' },
    { value: 'casual and playful', name: 'Casual & playful' },
    { value: 'professional', name: 'Professional' },
    { value: 'curious and low-key', name: 'Curious & low-key' },
  ],
};

/**
 * The text and the range use the same constant, so the limit the user reads is the one that
 * applies.
 */
export const PEOPLE_A_DAY: Question = {
  step: 'targeting',
  id: 'dm-goal',
  label: 'Daily outreach limit',
  intro: `The most reviewed outreach items that go out in a day. Set it anywhere up to ${MAX_MESSAGES_A_DAY}. Drafting continues until your review queue is full, and sending stops once this agent reaches your number.`,
  start: 10,
  range: [1, MAX_MESSAGES_A_DAY],
  unit: 'people / day',
};

const CLOSING =
  'To protect your account, the agent paces its research (2–3 prospects per run, page budgets, jittered delays). Every draft requires review, and sending starts only when you choose Send now or Send all.';

/** A description of this length is enough to search with. */
const MIN_NOTES = 20;
/**
 * Spaces at the ends do not count, and a missing text is empty. "Founders in Berlin" has 18
 * characters and is too short; "Indie hackers in Berlin" has 23 and is enough.
 */
export const saysEnough = (notes = ''): boolean => notes.trim().length >= MIN_NOTES;

/**
 * Either one suffices: a profile makes up for a short description, and a long description for a
 * missing profile.
 */
export const hasTargeting = ({ icpProfile, icpDescription }: OnboardingConfig) =>
  Boolean(icpProfile) || saysEnough(icpDescription);

/** What the user wrote about the customer. Empty when the text was generated with the product's profile. */
export const ownNotes = ({ icpDescription = '', icpProfile }: OnboardingConfig): string =>
  icpDescription.trim() === icpProfile?.expandedDescription ? '' : icpDescription.trim();

/** Whether the user has entered the address of another product. What was derived from the old one is then useless. */
export const isOtherProduct = (agent: OnboardingConfig, { productUrl: before }: OnboardingConfig): boolean =>
  Boolean(before?.trim()) && siteOf(before) !== siteOf(agent.productUrl);

/**
 * Both addresses go through the same conversion, so spellings that it unifies count as one
 * product. Text that gives no address is compared as typed.
 */
const siteOf = (address = '') => webAddress(address) ?? address.trim();

/** Tidies what the user entered. */
export function tidyTargeting(
  entered: OnboardingConfig,
  before: OnboardingConfig,
): Partial<OnboardingConfig> {
  // Decided first, because it determines both what is dropped and which address is kept. For the
  // same product the stored address stays, even if it was typed differently this time.
  const isOther = isOtherProduct(entered, before);
  const derived = isOther ? withoutProduct(entered) : {};
  // `derived` must come last. Otherwise the old profile would survive here, and its
  // `expandedDescription` would fill in for a short description of the new product.
  const { productUrl = '', icpDescription = '', icpProfile } = { ...entered, ...derived };
  return {
    ...derived,
    productUrl: isOther ? productUrl.trim() : before.productUrl || productUrl.trim(),
    icpDescription: saysEnough(icpDescription)
      ? icpDescription.trim()
      : icpProfile?.expandedDescription || icpDescription.trim(),
  };
}

/** Removes what a model found out about the product. What the user has written stays. */
function withoutProduct(agent: OnboardingConfig): Partial<OnboardingConfig> {
  // Lists are compared as comma-joined text, so order and case matter: "a,b" is not "b,a". Without
  // a profile this is the word "undefined", which matches no ordinary keyword list.
  const found = String(agent.icpProfile?.searchKeywords);
  // A list goes only if it is still exactly what the model found; one added word keeps all of it.
  // The length test skips missing and empty lists, which have nothing to clear.
  const words = (['dmKeywords', 'keywords'] as const).filter(
    (name) => agent[name]?.length && String(agent[name]) === found,
  );
  // The caller spreads this over the agent, so cleared settings need explicit empty values; a key
  // left out would keep its old value. `ownNotes` needs the agent with its old profile to
  // recognize a generated description.
  return {
    icpProfile: null,
    icpDescription: ownNotes(agent),
    ...Object.fromEntries(words.map((name) => [name, []])),
  };
}

/**
 * The order of the checks matters, since the first objection is the one shown. A changed address
 * is tested before `hasTargeting`, because a profile left from the old product would satisfy that
 * test. With such a profile and the note "US only", only the second check objects. Checks in
 * `more` run after these three.
 */
export const targetingTexts = (
  subtitle: string,
  refusals: { noAddress: string; noProfile: string },
  more: Check[] = [],
): StepTexts => ({
  title: 'Who should your agent reach out to?',
  subtitle,
  closing: CLOSING,
  checks: [
    ({ productUrl }) => !productUrl?.trim() && refusals.noAddress,
    (agent, before) =>
      isOtherProduct(agent, before) &&
      !saysEnough(agent.icpDescription) &&
      'The product URL changed. Analyze it again or describe your ideal customer in more detail.',
    (agent) => !hasTargeting(agent) && refusals.noProfile,
    ...more,
  ],
  settles: tidyTargeting,
});

export const ANALYZE_FIRST = {
  noAddress: 'Please add your product or service URL — the agent builds its targeting profile from it.',
  noProfile:
    'Click "Analyze my product" to build your targeting profile, or describe your ideal customer in more detail below.',
};

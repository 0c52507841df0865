// The prompt for the ideal customer's profile, and the code that reads its answer.

import type { IcpProfile, ScrapedSite } from '../../shared/shared.ts';
import { material, type Prompt } from '../prompts/prompts.ts';
import { listOf, PRACTICAL_FACTS, readForm, textOf } from './form.ts';

/**
 * `platform` may be any string; one without a variant of its own gets the prompt for X.
 */
export interface CustomerInput {
  userIcpHint?: string;
  messageGoal?: string;
  platform?: string;
}

/**
 * `generatedAt` is left out because `readIcpProfile` sets it itself. As `TEMPLATE` is a record
 * over these keys, a field added to `IcpProfile` does not compile until it has an entry there.
 */
type Key = Exclude<keyof IcpProfile, 'generatedAt'>;
type Variant = 'x' | 'instagram-dm' | 'linkedin-outreach' | 'reddit-dm' | 'email-outreach';

/** The template for each key: the one for X, and variants for other sites. */
const TEMPLATE: Record<Key, { x?: string } & Partial<Record<Variant, string>>> = {
  expandedDescription: {
    x: '3-6 sentence rich ICP narrative: who they are, what they do, what pain the product solves for them',
    'instagram-dm':
      '3-6 sentence ICP narrative covering role, audience, pain, and relevant Instagram behavior',
  },
  linkedinTitleQueries: {
    'linkedin-outreach':
      "4-8 short JOB-TITLE search terms to type into LinkedIn people search, the exact words that appear in these buyers' headlines, e.g. 'founder', 'head of growth', 'VP marketing', 'product manager'. Keep each 1-3 words. These become the search queries the agent rotates through",
  },
  searchKeywords: {
    x: '6-10 short phrases these people actually TWEET (their words, not marketing-speak)',
    'instagram-dm': '6-10 themes or phrases likely to appear in their captions and bio',
    'linkedin-outreach': '6-10 short phrases these people use to describe their work',
    'reddit-dm':
      "8-12 SINGLE words (exactly one word each, NO spaces, NO multi-word phrases) that people use when discussing this topic on Reddit. Make them broad and generic ON PURPOSE so Reddit search returns MANY threads — a later scoring step decides who to actually DM. Example for a restaurant app: 'dining', 'restaurants', 'foodie', 'reservations' — NOT 'best dining in Paris'",
    'email-outreach':
      '6-10 short phrases used to FIND these companies on Hacker News and GitHub: the technology, category, or problem words that appear in their own posts, repos, and launch copy, or the words of their trade if they make no software. Not job titles, not marketing-speak',
  },
  peopleSearchQueries: {
    x: "4-8 short phrases these people put in their BIOS to describe themselves, e.g. 'indie hacker', 'fitness coach'",
    'instagram-dm': '4-8 short bio descriptions, roles, or creator categories',
    'linkedin-outreach': 'same as linkedinTitleQueries or close variants — kept for compatibility',
    'reddit-dm': "4-8 short phrases describing who these people are, e.g. 'indie hacker', 'fitness coach'",
    'email-outreach':
      "4-8 job titles of the person to email at those companies, e.g. 'founder', 'head of growth', 'owner'",
  },
  positiveSignals: {
    x: '4-8 concrete markers in a bio or recent posts that raise fit',
    'instagram-dm': '4-8 concrete profile or post signals that raise fit',
    'linkedin-outreach': '4-8 concrete markers in a headline/about/experience that raise fit',
    'email-outreach': '4-8 concrete markers on a company website that raise fit',
  },
  negativeSignals: {
    x: '3-6 concrete disqualifiers, e.g. agencies, recruiters, crypto spam',
    'instagram-dm': '3-6 concrete disqualifiers',
    'linkedin-outreach':
      '3-6 concrete disqualifiers, e.g. agencies, recruiters, students, unrelated industries',
    'email-outreach': '3-6 concrete disqualifiers, e.g. agencies, enterprises, wrong industry',
  },
  examplePersonas: {
    x: '2-4 one-line archetypes of ideal targets',
    'instagram-dm': '2-4 one-line target archetypes',
    'email-outreach': '2-4 one-line archetypes of ideal target companies',
  },
  productSummary: {
    x: `1-3 sentence digest of what the product does and for whom, with ${PRACTICAL_FACTS}`,
    'instagram-dm': `1-3 sentence factual product summary, with ${PRACTICAL_FACTS}`,
  },
};

/**
 * Ends in mid-sentence: each role that uses it adds whom to find, so a changed ending has to fit
 * all of them.
 */
const STRATEGIST =
  "You are an expert outreach strategist. From a product website and the founder's own notes, you produce an ideal-customer-profile (ICP) configuration used to find";

/**
 * The keys also decide which platforms are known: `buildIcpPrompts` looks a platform up here and
 * uses `x` when it is absent.
 */
const ROLES: Record<Variant, string> = {
  x: `${STRATEGIST} prospects on Twitter/X.`,
  'instagram-dm':
    "You are an expert Instagram outreach strategist. From a product website and the founder's notes, produce an ideal-customer-profile used to score people after recent engagement or curated-profile discovery.",
  'linkedin-outreach': `${STRATEGIST} prospects on LinkedIn.`,
  'reddit-dm': `${STRATEGIST} prospects on Reddit.`,
  'email-outreach': `${STRATEGIST} COMPANIES to cold-email, and to judge fit once their website has been read.`,
};

/** Without this rule, models search in English for people who write in another language. */
const LANGUAGES =
  'Write keywords and queries in the language of these customers, and all else in that of the founder.';

/**
 * Each row of the requested JSON shows its key with the instruction in angle brackets as the
 * value. `readIcpProfile` relies on those brackets to recognise an instruction that the model
 * merely copied, so the two must change together.
 */
export function buildIcpPrompts(
  { url, title, description, headings, bodyText, practical }: Omit<ScrapedSite, 'ok'>,
  { userIcpHint, messageGoal, platform = '' }: CustomerInput,
): Prompt {
  // `hasOwn` keeps inherited names such as `toString` from passing as a platform. An empty or
  // unlisted one, such as `twitter`, becomes `x`.
  const variant = Object.hasOwn(ROLES, platform) ? (platform as Variant) : 'x';
  const rows = Object.entries(TEMPLATE).flatMap(([key, texts]) => {
    // For `reddit-dm`, `searchKeywords` has its own text, while `positiveSignals` falls back to
    // the one for X. `linkedinTitleQueries` has a text for `linkedin-outreach` alone, so the other
    // prompts lack that row, and its list stays empty unless the model adds it unasked.
    const text = texts[variant] ?? texts.x;
    if (!text) return [];
    // These two are read as a single text and the others as lists, so the shape shown to the model
    // has to match `readIcpProfile`.
    const isText = key === 'expandedDescription' || key === 'productSummary';
    return `  "${key}": ${isText ? `"<${text}>"` : `["<${text}>"]`}`;
  });
  // Missing parts become falsy values and are dropped below, so no label stands without its
  // content. `describePage` leaves closed footers out of `bodyText`; what they say comes in
  // through `practical`.
  const site = [
    `Product website: ${url}`,
    title && `Title: ${title}`,
    description && `Description: ${description}`,
    headings.length > 0 && `Headings: ${headings.slice(0, 8).join(' | ')}`,
    bodyText && `Body excerpt: ${bodyText}`,
    practical && `Footer, and pages on prices and visits: ${practical}`,
  ];
  // Only what comes from the site passes through `material`; the founder's notes and the goal
  // stand outside it, after the site.
  const lines = [
    material(site.filter(Boolean).join('\n')),
    userIcpHint && `Founder's own ICP notes: ${userIcpHint}`,
    messageGoal && `Goal of the outreach ${variant === 'email-outreach' ? 'emails' : 'DMs'}: ${messageGoal}`,
    'Produce the ICP profile JSON.',
  ];
  return {
    system: `${ROLES[variant]}\n${LANGUAGES}\nReply ONLY with JSON, no markdown fences:\n{\n${rows.join(',\n')}\n}`,
    user: lines.filter(Boolean).join('\n'),
  };
}

/** Throws a message for the user when the answer contains nothing usable. */
export function readIcpProfile(answer: string): IcpProfile {
  // An answer that wraps the profile, such as `{"icp": {"expandedDescription": "..."}}`, yields
  // the inner object. If no object has that member, the first one found is used, and the check at
  // the end decides.
  const found = readForm(answer, 'expandedDescription');
  if (!found) throw new Error('ICP response could not be parsed');
  // False for a value in angle brackets, which was copied from the question.
  const isFilledIn = (value: string) => value !== '' && !/^<.*>$/s.test(value);
  // A copied instruction becomes an empty text, as if the model had left the field out.
  const text = (value: unknown) => [textOf(value)].find(isFilledIn) ?? '';
  // Filtered item by item, so a copied instruction next to `founder` is dropped and `founder`
  // stays.
  const list = (value: unknown) => listOf(value).filter(isFilledIn);
  const profile: IcpProfile = {
    expandedDescription: text(found.expandedDescription),
    searchKeywords: list(found.searchKeywords),
    peopleSearchQueries: list(found.peopleSearchQueries),
    linkedinTitleQueries: list(found.linkedinTitleQueries),
    positiveSignals: list(found.positiveSignals),
    negativeSignals: list(found.negativeSignals),
    examplePersonas: list(found.examplePersonas),
    productSummary: text(found.productSummary),
    generatedAt: new Date().toISOString(),
  };
  // Only the narrative and the search keywords are required; the other fields may stay empty. The
  // error makes `ask` in the company writer put the question once more, and after the second
  // failure its message becomes the `error` of the answer.
  if (!profile.expandedDescription || profile.searchKeywords.length === 0) {
    throw new Error('ICP response was incomplete');
  }
  return profile;
}

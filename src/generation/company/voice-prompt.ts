// The prompt for a voice card, and the code that reads its answer.

import type { KeptSite, PlatformKey, ScrapedSite, VoiceProfile } from '../../shared/shared.ts';
import { material, type Prompt } from '../prompts/prompts.ts';
import { listOf, PRACTICAL_FACTS, readForm, textOf } from './form.ts';
import { EMAIL_VOICE_PROFILE_EXEMPLAR, VOICE_PROFILE_EXEMPLAR } from './voice-examples.ts';

/**
 * Every field is optional, and userPrompt has a fallback or an omission for each of the first
 * four, so even an empty object gives a complete prompt.
 */
export interface VoiceInput {
  name?: string;
  bio?: string;
  product?: string;
  /**
   * Null and undefined have the same effect: the block about the website is left out.
   */
  scrapedSite?: ScrapedSite | KeptSite | null;
  /**
   * Only the exact value 'email-outreach' matters here. Any other string, or none, gives the
   * prompt for social media.
   */
  platform?: PlatformKey | string;
}

/**
 * The platform is judged once and handed to both halves, so that the rules in the system prompt
 * and the example in the user prompt always concern the same medium.
 */
export function buildVoiceProfilePrompts(input: VoiceInput): Prompt {
  const isEmail = input.platform === 'email-outreach';
  return { system: systemPrompt(isEmail), user: userPrompt(input, isEmail) };
}

function systemPrompt(isEmail: boolean): string {
  const profilesFor = isEmail ? 'cold outreach emails' : 'social media';
  const usedFor = isEmail ? 'generating short, personalized cold emails' : 'generating 1-2 sentence replies';
  // The blank line at the end belongs to the text: it separates this paragraph from "Rules:",
  // which follows directly in the template. For social media an empty string takes its place.
  const aboutEmail = `This profile is for EMAIL, not social posts. The voice must use normal sentence capitalization and read professionally — never the all-lowercase, ultra-terse style used for tweets.

`;
  // The doubled backslashes near the end are needed. In a template literal they become one, so the
  // model reads a backslash and an n; a single backslash would put a real line break into the
  // rule. The answer must be JSON, where a string cannot contain raw line breaks.
  return `You are a voice coach who writes short, human-sounding voice profiles for ${profilesFor}. The profile you produce will be pasted directly into another LLM's system prompt for ${usedFor} — so it must read like a tight style card, not a full creative brief.

${isEmail ? aboutEmail : ''}Rules:
- Brevity is the point. The whole profile must stay under 250 words. Tightness beats coverage.
- Specificity beats adjectives. One concrete observed quirk says more than words such as "passionate" or "innovative".
- No corporate-speak. Banned words: "passionate", "innovative", "thought leader", "leverage", "synergy", "cutting-edge", "game-changer", "empower", "elevate".
- Generate signature phrases IN the voice — don't just describe the voice. They are ways of talking, tell no story and promise nothing: whatever they say about this person or their work is later repeated in public as a fact.
- Ground every section in the supplied bio/product. If the input is thin, infer plausibly from the domain rather than inventing biographical details.
- No worked-example replies, no multi-step engagement patterns, and no sections named HOW THEY ENGAGE or HOW THEY POST. Those teach the downstream model to produce robotic multi-line outputs.
- Write everything but the section headers in the language in which they are described. Make no rule of that language: they answer others in theirs.
- Output ONLY valid JSON — no markdown fences, no prose, no explanation.
- Inside the persona string write every newline as \\n and every double quote as \\". Do not use backticks or triple quotes.`;
}

function userPrompt({ name, bio, product, scrapedSite }: VoiceInput, isEmail: boolean): string {
  // An empty bio counts as missing too, which is why this uses || and not ??.
  const about = bio || '(no bio provided — infer plausibly from the product context below)';
  // Starts with a space because it is appended straight after the last sentence of the paragraph
  // on the example.
  const inExample = isEmail
    ? " Keep the normal-capitalisation (never all-lowercase) and anti-spam rules of the example's TONE and WHAT TO AVOID sections."
    : '';
  // A missing product or site leaves only an empty line. The example stands between two marker
  // lines, so that its text is not taken for facts about the person, and the JSON form comes last.
  return `Create a compressed ${isEmail ? 'email' : 'social media'} voice card for ${name || 'this person'}.

About them: ${about}
${product ? `What they're working on (rough notes): ${product}` : ''}
${scrapedSite ? siteBlock(scrapedSite) : ''}
--- EXAMPLE OF THE STRUCTURE AND LENGTH (DO NOT COPY VOICE OR CONTENT) ---
${isEmail ? EMAIL_VOICE_PROFILE_EXEMPLAR : VOICE_PROFILE_EXEMPLAR}
--- END EXAMPLE ---

The example above is for a fictional indie hacker (Ines Vardo). Do NOT reuse her phrases, biography, or signature lines — invent fresh ones grounded in the new person. Use the same FOUR sections in the same order and roughly the same length, but every line must be grounded in the new person's bio and product, in their own voice.${inExample}

Return a JSON object with exactly four keys:
${TEMPLATE}`;
}

/**
 * Accepts a fresh or a kept site and uses the same five fields of either.
 */
function siteBlock(site: ScrapedSite | KeptSite): string {
  const { title, description, headings, bodyText, practical } = site;
  // Missing parts become falsy values, which the filter below removes. With a title, an empty list
  // of headings and nothing else, the list holds the title line, a 0 and other falsy values, and
  // one line remains. Of twelve headings, the first eight are used.
  const lines = [
    title && `Site title: ${title}`,
    description && `Site description: ${description}`,
    headings?.length && `Headings: ${headings.slice(0, 8).join(' | ')}`,
    bodyText && `Body excerpt: ${bodyText}`,
    practical && `Footer, and pages on prices and visits: ${practical}`,
  ];
  // Text from the site goes through material, while the sentence that introduces it stays outside.
  // The line breaks at both ends set the block apart from its surroundings.
  return `
Scraped content from their website (use this as the source of truth for what the business does):
${material(lines.filter(Boolean).join('\n'))}
`;
}

/**
 * The four keys must match those that parseVoiceProfileResponse reads. The opening words of
 * "persona" matter as well: an answer that begins with "A compressed voice card" is recognised
 * there as this form sent back unfilled, so both places must change together.
 */
const TEMPLATE = `{
  "persona": "A compressed voice card, 150-220 words, with EXACTLY these four sections in this order, each preceded by a '--- SECTION NAME ---' header: WHO THEY ARE (2-3 sentences grounded in the actual bio), TONE (4-6 short bullets describing how they sound, no worked examples), SIGNATURE PHRASES (4-7 short phrases invented fresh for this person, in their voice), WHAT TO AVOID (5-7 explicit never-do rules tuned to this person, including formatting rules like 'no em dashes' or 'no filler affirmations'). No other sections. No CORE PERSONALITY, no SENTENCE STRUCTURE, no HOW THEY ENGAGE, no HOW THEY POST, no worked example replies. Signature phrases must be invented fresh — never reuse any phrase from the example.",
  "productDesc": "A 2-4 line plain-language description of what the business/product does and who it serves, with ${PRACTICAL_FACTS}, grounded in the scraped website content above (or the rough notes if no site was provided). It decides which social posts are worth replying to, so be concrete about the offering and the target customer. No marketing fluff, no banned words.",
  "topics": ["6-10 specific topics this person would naturally and credibly post about, derived directly from their background and work. Concrete, not broad categories."],
  "keywords": ["8-12 specific keywords or short phrases (2-4 words each) representing conversations this person would want to join on social media. They are search terms: concrete, not generic, derived from the person's background, audience and expertise. Examples: 'founder led growth', 'AI in production', 'early stage SaaS'."]
}`;

/** The voice card; undefined when there is none, or when the model repeats the example from the question. */
export function parseVoiceProfileResponse(answer: string): VoiceProfile | undefined {
  // If no form can be read, the empty object leaves all four values undefined, and the check of
  // the card below ends the function.
  const { persona, productDesc, topics, keywords } = readForm(answer, 'persona') ?? {};
  const card = textOf(persona);
  // Catches three cases: no card, the form's own instruction returned as the answer, and the
  // example's persona. Both comparisons are case-sensitive and look at the card only.
  if (!card || card.startsWith('A compressed voice card') || card.includes('Ines Vardo')) return undefined;
  // Only the card decides whether there is a result. The other three values are passed on as
  // textOf and listOf return them, without a check here.
  return {
    persona: card,
    productDesc: textOf(productDesc),
    topics: listOf(topics),
    keywords: listOf(keywords),
  };
}

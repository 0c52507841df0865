// The prompt for the conversation in which a new agent is designed.

import { material, PRACTICAL_FACTS } from '../generation/generation.ts';
import {
  type AgentGoal,
  type KeptSite,
  type PlatformKey,
  type ScrapedSite,
  SETTINGS,
  type SettingFacts,
} from '../shared/shared.ts';
import { reddit } from '../sites/sites.ts';

/**
 * Every fact is optional, because the chat handler passes on what the request holds, and replaces
 * a missing payload with an empty object. Each gap has its own fallback in the prompt: a rule with
 * other wording, a placeholder such as "(none yet)", or the full list of settings.
 */
export interface InterviewFacts {
  /**
   * Decides two parts of the prompt: whether the model may ask what the product is, and whether a
   * block of site text follows the rules. Null and undefined both count as no site. siteContext
   * reads the same fields from either type, so a field used there must exist in both.
   */
  site?: ScrapedSite | KeptSite | null;
  /**
   * Quoted unchanged in one rule. An empty string counts as missing, since `||` turns it into
   * "(not provided)".
   */
  userGoal?: string;
  /**
   * A plain string rather than an AgentGoal, so it has to be checked. Only a value in GOALS makes
   * the prompt call the goal decided; free text such as "sell more" leads to the same rule as no
   * goal, and the model then picks one and confirms it.
   */
  agentGoal?: string;
  /**
   * The union with string admits any text, so isKind has to narrow it before SETTINGS is indexed.
   * An unknown name is not refused: it is still quoted as the preferred platform, while the schema
   * and the rules then cover all kinds.
   */
  platform?: PlatformKey | string;
  /** How often the user has answered. */
  answers?: number;
}

/** After this many answers the interview ends, since small models never stop asking. */
const MAX_QUESTIONS = 5;

/**
 * The type argument makes the compiler check each literal against AgentGoal, while the variable is
 * typed for strings so that `has` accepts an unchecked value. The same keys are spelled out in the
 * agentGoal entry of FIELDS, so a new goal has to be added in both places.
 */
const GOALS: ReadonlySet<string> = new Set<AgentGoal>([
  'build-authority',
  'drive-traffic',
  'share-updates',
  'community',
]);

/** Each setting, with a description of its value for the model. */
const FIELDS: [name: string, value: string][] = [
  ['personaName', '"string"'],
  ['personaBio', '"1-2 sentences"'],
  ['productDesc', `"1-3 sentences, with ${PRACTICAL_FACTS}"`],
  [
    'platform',
    '"twitter-post|twitter-reply|twitter-dm|instagram-dm|reddit-post|reddit-dm|linkedin-outreach|instagram|facebook|linkedin-post|linkedin-comment|threads-post|threads-reply|reddit-reply"',
  ],
  ['twitterHandle', `"the user's handle on Twitter / X, without the @ (only for platform twitter-*)"`],
  [
    'productUrl',
    `"the user's verified product URL, or any page about their business if they have no web site (required for DM outreach; optional for reddit-post, where subreddit policy decides whether it appears)"`,
  ],
  [
    'icpDescription',
    '"detailed ideal-customer description (only for twitter-dm, instagram-dm, reddit-dm, linkedin-outreach or email-outreach, and required for those)"',
  ],
  ['dmKeywords', '["3-6 discovery phrases (only for twitter-dm or instagram-dm)"]'],
  ['linkedinPremium', 'true'],
  [
    'linkedinDiscoverySources',
    '["topics|people|connections (only for linkedin-outreach: the places the agent rotates through, one per run; topics = commenters on matching posts, people = job-title searches, connections = existing first-degree connections; omitted = all three)"]',
  ],
  ['postUrls', '["optional LinkedIn post URLs (only for linkedin-outreach)"]'],
  [
    'threadUrls',
    '["optional full Reddit post URLs whose commenters the agent should reach out to (only for reddit-dm)"]',
  ],
  [
    'messageGoal',
    '"what each DM or e-mail should achieve, the call to action (only for outreach platforms)"',
  ],
  ['dmTone', '"warm and direct|casual and playful|professional|curious and low-key (only for DM outreach)"'],
  ['dailyProspectGoal', '5|10|15|20|25'],
  ['instagramHandle', `"the user's handle on Instagram, without the @ (only for instagram or instagram-dm)"`],
  [
    'hashtags',
    `["4-8 SINGLE-WORD Instagram hashtags (no spaces, no '#') the agent should monitor (only for instagram)"]`,
  ],
  [
    'instagramSeedProfiles',
    '["optional Instagram handles that the user explicitly named, without the @; never invent handles (a curated source for instagram and instagram-dm)"]',
  ],
  [
    'facebookHandle',
    `"the Facebook profile or Page that is logged in and comments, by name (optional) (only for facebook)"`,
  ],
  [
    'keywords',
    '["3-8 multi-word Facebook search phrases the agent should search for posts to comment on (only for facebook)"]',
  ],
  [
    'facebookGroups',
    '["optional full URLs of Facebook Groups that the user is a member of and wants prioritised, e.g. https://www.facebook.com/groups/example; [] when none is given (only for facebook)"]',
  ],
  ['includeReels', 'true|false'],
  ['threadsHandle', `"the user's handle on Threads, without the @ (only for platform threads-*)"`],
  [
    'linkedinHandle',
    `"the vanity slug of the user's LinkedIn profile address, the part after /in/ (only for platform linkedin-*)"`,
  ],
  [
    'redditUsername',
    `"the user's Reddit username, without u/ (only for reddit-post, reddit-reply or reddit-dm)"`,
  ],
  ['twitterPremium', 'true|false'],
  ['subreddits', '["3-8 subreddit names without r/ (only for reddit-post, reddit-reply or reddit-dm)"]'],
  [
    'inspirationUrls',
    '["optional full Reddit post URLs used only as structural inspiration for reddit-post"]',
  ],
  ['redditPostDraftsPerRun', '2'],
  ['redditPostCooldownDays', '7'],
  ['useGlobalSearch', 'true|false'],
  ['replyTone', '"helpful|dry-witty|enthusiastic|skeptical|professional"'],
  ['agentGoal', '"build-authority|drive-traffic|share-updates|community"'],
  ['brandMentionMode', '"off|relevant|aggressive"'],
  ['postFreqHrs', '1|2|4|5|24'],
  [
    'approvalMode',
    '"manual|auto (what a run PRODUCES, not when it runs: auto publishes immediately, manual saves a draft to the Actions tab for the user to review; independent of the schedule either way; manual unless the user asks for automatic)"',
  ],
  [
    'reviewDraftCap',
    '"1-50, default 10: how many unreviewed drafts may pile up before a manual agent stops drafting"',
  ],
  ['dmSignature', '"optional exact sign-off for DM outreach, or empty"'],
  ['dmExample', '"optional user-provided example DM whose style should be matched, or empty"'],
  ['visionEnabled', 'true|false'],
  ['githubEnabled', 'true|false'],
  ['githubSource', '"local|remote"'],
  ['githubRepoPath', '"absolute path of a local repository, or empty"'],
  ['githubRepoUrl', '"address of a GitHub repository (owner/name), or empty"'],
  ['webResearchEnabled', 'true|false'],
  [
    'researchGoal',
    `"optional research focus that steers the agent's own pre-post searches (post platforms only), or empty"`,
  ],
  ['safeSearch', 'true|false'],
  ['includeResearchUrl', 'true|false'],
];

/**
 * Settings that every kind of agent is asked about. Those of other kinds are left out, since they would
 * confuse a small model.
 */
const COMMON = ['platform', 'agentGoal', 'brandMentionMode', 'postFreqHrs', 'approvalMode'];

/**
 * Matches a note that only says which kinds a setting is for, with the space before it, so that no
 * double space stays behind. A note with a colon does not match, because the class stops at the
 * colon and a closing bracket must follow. That keeps the note of linkedinDiscoverySources, which
 * also explains its values. Having no global flag, it removes one note per value.
 */
const ONLY_FOR = / \(only for [^:)]*\)/;

/**
 * Turns FIELDS into the outline of the JSON object that the model has to fill in. A known kind
 * gets a short list without notes on other kinds. With no kind, or an unknown one, each field is
 * listed with its note, since the model must then learn from the notes which fields go with the
 * platform that the user picks.
 */
function schemaFor(platform: string | undefined): string {
  // The cast lets any name from FIELDS be looked up: a setting that this kind lacks gives
  // undefined instead of a type error. If the whole variable is undefined, no kind is chosen, and
  // each filter below is skipped.
  const settings: Partial<Record<string, SettingFacts>> | undefined = isKind(platform)
    ? SETTINGS[platform]
    : undefined;
  // flatMap lets one callback both drop and rewrite a field: an empty array adds nothing, an array
  // of one string adds one line. The lines keep the order of FIELDS, which opens with personaName.
  // That order matters to readBareDraft in the chat, which finds an untagged agent by an opening
  // brace followed by a key that starts with "persona".
  const lines = FIELDS.flatMap(([name, value]) => {
    // A field stays if the kind has a setting of that name or if COMMON lists it. The second test
    // is what keeps a common field such as brandMentionMode in the schema for a kind whose own
    // settings lack it.
    if (settings && !settings[name] && !COMMON.includes(name)) return [];
    // For the other kinds, keywords are generated together with the voice.
    if (settings && name === 'keywords' && platform !== 'facebook') return [];
    // Replaces the list of choices by the chosen kind, so that the model has nothing to pick: for
    // facebook the line reads "platform": "facebook". The field gets this far for every kind
    // because COMMON contains it.
    if (name === 'platform' && settings) return [`  "platform": "${platform}"`];
    // With a known kind, the note on kinds has done its work and goes: "the user's Reddit
    // username, without u/ (only for reddit-post, reddit-reply or reddit-dm)" becomes "the user's
    // Reddit username, without u/". Without one it stays, as it is then the model's only guide to
    // which fields to fill.
    return [`  "${name}": ${settings ? value.replace(ONLY_FOR, '') : value}`];
  });
  // The result looks like JSON but is not meant to be parsed: values such as 5|10|15|20|25 list
  // the choices for the model. Joining with a comma and a line break leaves no comma after the
  // last field, which a model might copy into its answer.
  return `{\n${lines.join(',\n')}\n}`;
}

/**
 * A type guard, so that callers may index SETTINGS after it. It also decides between the narrow
 * and the full prompt in three places: the schema, the rules picked by `only`, and the sentence on
 * handles. Those places must agree, or the model would get rules about fields that its schema does
 * not show.
 */
const isKind = (platform: string | undefined): platform is PlatformKey =>
  platform !== undefined && platform in SETTINGS;

/**
 * Builds the whole system message from its arguments and keeps no state. The chat handler calls it
 * again on each turn, with a new count of answers, so the instructions can change during a
 * conversation: up to the fourth answer the model may ask on, and from the fifth it is told to
 * finish.
 */
export function buildInterviewPrompt(facts: InterviewFacts): string {
  // The default for `answers` applies to undefined only, and leaves out the closing rule. The
  // handler counts the user's turns before it adds its own starting message, so that message does
  // not use up one of the questions.
  const { site, userGoal, agentGoal, platform, answers = 0 } = facts;
  /** Rules for other kinds than the chosen one would only get in the way. */
  const only = (kinds: PlatformKey[], rule: string) =>
    !isKind(platform) || kinds.includes(platform) ? [rule] : [];
  // Each entry becomes one bullet, in this order. Rules for certain kinds are spread from `only`,
  // which gives an empty array when they don't apply, so no blank bullet appears. The order to
  // finish comes last, after the rules that ask for more questions. The names of the tags are a
  // contract with the chat handler, which looks for AGENT_CONFIG and quick replies in the answer;
  // renaming one here alone would leave the block unread. Reddit's limits are taken from SETTINGS
  // and ACCOUNT_BARS, so the text follows when those numbers change.
  const rules = [
    'Ask ONE focused question at a time. Keep replies to at most three short sentences. Never ask for something that the user, the site or an earlier answer already told you.',
    "Speak the user's language. In the configuration, write descriptions and keywords in that of their customers: the agent will post in it.",
    `QUICK REPLIES: on every turn that asks the user a question (that is, not the final configuration turn), append at the very end of your message a <QUICK_REPLIES> block with a JSON list of 2 to 4 very short tappable answers, each at most 24 characters. The FIRST option must be the affirmative / recommended one that accepts your suggestion. Example: <QUICK_REPLIES>["Yes, that's right", "Change the tone", "Add more topics"]</QUICK_REPLIES> Never add this block on the turn that emits <AGENT_CONFIG>.`,
    'LEAD WITH A RECOMMENDATION, never a blank open-ended question. For any field that can reasonably be inferred (ideal customer, keywords, tone, topics, persona name) propose a specific answer derived from the site or context and ask the user to confirm or tweak it. Ask a truly open question only for what cannot be inferred, such as the handle. Never invent facts about the user or the product.',
    site
      ? "You already scraped the user's website (the context below) and know what the product is. Never ask the user to describe themselves or the product: pre-fill personaBio and productDesc from the site. Open by greeting, stating in one sentence what you understood the product to be, and asking only the first thing that you cannot infer (usually the handle on the chosen platform)."
      : 'No site was provided, so you may ask the user to describe their product in 1-2 sentences.',
    `After about 3 to 5 turns, once you have enough, emit a final message with the JSON configuration wrapped in <AGENT_CONFIG> tags, never in a raw JSON code fence. The only accepted form is <AGENT_CONFIG>{"personaName": "...", "platform": "...", ...}</AGENT_CONFIG> Before or after the tag write a short sentence such as "Here's what I'd suggest — review on the next step."`,
    "Choose sensible defaults for what the user did not specify. Don't ask for the AI model — we'll use Tarvo AI.",
    `Always ask explicitly for the user's handle on the chosen platform. Never guess it from personaName. Strip a leading @, "u/" or a full URL.${isKind(platform) ? '' : ' Set only the field that matches the chosen platform and leave the others empty.'}`,
    ...only(
      ['twitter-post', 'twitter-reply', 'twitter-dm'],
      'For twitter-post, twitter-reply and twitter-dm only: ask once whether the user has Twitter Premium / X Premium. twitterPremium is true if yes (unlocks ~400-char posts), false otherwise and when unsure.',
    ),
    ...only(
      ['twitter-dm'],
      'For twitter-dm: say once that the agent finds prospects matching an ideal-customer profile, researches them and drafts personalised DMs that the user reviews and sends manually; it never sends anything itself. icpDescription is the most important field: propose a specific 2-4 sentence profile (role, industry, location, what they post or care about, signals such as follower range) for confirmation instead of asking who the ideal customer is. Suggest 3-6 dmKeywords (phrases those people actually tweet) and a default messageGoal and dmTone. dailyProspectGoal is 10 unless the user says otherwise: it is the cap on DMs sent per day, settable up to a hard ceiling of 25, and drafting is not capped by it. Never propose a value above 25. No GitHub or web-research questions.',
    ),
    ...only(
      ['instagram-dm'],
      `For instagram-dm: the same ideal-customer-first set-up. A productUrl is required: use the scraped site's address when there is one, else ask for it. Set instagramHandle, approvalMode "manual", reviewDraftCap 10, dailyProspectGoal 10 and visionEnabled true. Tarvo prioritizes people the user's Instagram comment agent recently engaged with, then curated profiles, then uses topic phrases for cold discovery. Always propose and set 3-6 specific, human-readable dmKeywords (e.g. "founder led growth"), even without recent engagements or curated profiles. Store profiles in instagramSeedProfiles only when the user names them, without the @, never invented. Facts: drafts are always reviewed. Cold first messages never contain URLs. Existing outbound conversations are blocked; inbound-only conversations become reply drafts. Never more than 25 sends per day.`,
    ),
    'With a website, use it to enrich personaBio and productDesc. Never write the voice profile: a separate step generates the voice profile, topics, and keywords from personaName, personaBio, and productDesc. Your job is to capture those three fields cleanly.',
    ...only(
      ['twitter-post', 'linkedin-post', 'threads-post'],
      'For twitter-post, linkedin-post and threads-post: ask one yes/no question, "Do you want this agent to post about your GitHub repo (releases / commits)?" Yes: githubEnabled true, and your next reply says "Great — you\'ll pick a local folder or paste a private repo URL with a PAT on the review screen next." Never ask for the address, the folder or the access token in chat; leave githubRepoUrl, githubRepoPath, githubSource and githubToken empty. No: githubEnabled false.',
    ),
    ...only(
      ['facebook'],
      `For facebook (the agent finds Facebook posts and comments on them as the user): ask about both sources. Groups first, they are checked first and prioritised: are there Facebook Groups the user belongs to where customers hang out? Given URLs go into facebookGroups in the order given; none or unsure gives [] and keyword search alone. NEVER say the agent can't do groups — it can. Keywords are the fallback and the in-group relevance signal: propose 3-8 specific multi-word search phrases (e.g. "small business marketing tips", "indie game devs") for confirmation. Ask once whether to comment on Reels too (includeReels, default false). facebookHandle is optional: ask plainly, without blocking. No GitHub or web-research questions.`,
    ),
    ...only(
      ['reddit-reply'],
      'For reddit-reply: you must ask which subreddits to watch, 3-8 names without "r/". When the user is unsure, suggest 3-5 specific ones from persona, product and topics; without subreddits the agent has nothing to search. useGlobalSearch is false unless the user explicitly asks to search all of Reddit.',
    ),
    ...only(
      ['reddit-dm'],
      `For reddit-dm: the agent writes to nobody until the user's Reddit account is at least ${SETTINGS['reddit-dm'].minAccountAgeDays.unset} days old and has ${SETTINGS['reddit-dm'].minCommentKarma.unset} comment karma. Say so when you ask for the username, and never call a younger account fine: until then the user comments by hand, or, from ${reddit.ACCOUNT_BARS.minAccountAgeDays} days and ${reddit.ACCOUNT_BARS.minCommentKarma} karma on, has a reddit-reply agent do so.`,
    ),
    ...only(
      ['reddit-reply', 'reddit-post'],
      `For reddit-reply and reddit-post: Reddit hides what accounts write that are younger than ${reddit.ACCOUNT_BARS.minAccountAgeDays} days or have less than ${reddit.ACCOUNT_BARS.minCommentKarma} comment karma, so the agent waits until then. Say so when the user speaks of a new account.`,
    ),
    ...only(
      ['reddit-post'],
      `For reddit-post (a review-only founder posting agent): three questions, one per turn, in this order. 1. Subreddits (required, 3-8 names without "r/"; propose 3-5 when the user is unsure). 2. Product URL, a DATA question, not a permission question: confirm the address, or ask for it when no site was scraped, and say in one clause that whether a link is used is decided per subreddit and that a community that prohibits links gets a URL-free draft; optional, never invented. 3. Inspiration posts, always asked: links to Reddit posts whose shape the user wants; offer the quick replies "I'll paste some links" and "I don't have any". When the user has none, your next reply reassures them that the agent studies each subreddit's own top posts from the past month and builds the same shape around their business, and inspirationUrls is []. Only full Reddit post links. Then set approvalMode "manual", redditPostDraftsPerRun 2, redditPostCooldownDays 7, postLimitPerDay 2 and postFreqHrs 24. Never imply automatic publishing: each run creates up to two drafts, and the user chooses Post now or Schedule. You may mention that a Reddit DM agent can be linked later to research commenters.`,
    ),
    ...only(
      ['instagram'],
      `For instagram: a comment-only agent that finds recent posts under hashtags and leaves genuine comments. Tarvo AI has NO Instagram posting, so never ask about posting or posting frequency; speak of how often to look for posts to comment on (still stored in postFreqHrs). No GitHub question. hashtags must be set: 4-8 hashtags from the product or site, each a single word without spaces or "#", because multi-word phrases return nothing. Good: "saas", "indiehackers", "startuplife", "bakery", "homegym". Bad: "small business tips", "#growth hacking".`,
    ),
    ...only(
      ['twitter-post', 'threads-post', 'linkedin-post'],
      'Only for twitter-post, threads-post and linkedin-post: ask once whether the agent should do live web research before posting. researchGoal is an optional focus, not a literal query. Unsure or no: webResearchEnabled false and researchGoal empty. safeSearch defaults to true. For every other platform never ask, and set webResearchEnabled false and researchGoal empty.',
    ),
    `The current user-stated goal: ${userGoal || '(not provided)'}.`,
    agentGoal && GOALS.has(agentGoal)
      ? `agentGoal IS ALREADY DECIDED: "${agentGoal}". It came from the distribution challenge that the user picked two steps earlier, so asking for the main goal again reads as the same question twice. Never ask it. Set agentGoal to that key in the final configuration and change it only if the user volunteers a different intent unprompted.`
      : 'agentGoal was not derived; pick a sensible default and confirm it in one short question.',
    'Always ask about brandMentionMode: one short question whether the agent should name the product in the body of what it writes (the brand name in the text; never phrase it like the product-URL question). Recommend relevant (mention only when the thread genuinely calls for it), allow off or aggressive, and default to relevant when the user is unsure.',
    `Preferred platform (may be empty): ${platform || '(none yet)'}.`,
    ...(answers >= MAX_QUESTIONS
      ? [
          'You have asked enough. Ask nothing more: answer NOW with the final configuration in <AGENT_CONFIG> tags.',
        ]
      : []),
  ];
  // The schema comes before the rules, because they refer to its fields by name. The site text
  // goes to the very end, through `material`, apart from the instructions. Without a site the
  // prompt ends at the last rule, with no empty heading that could suggest missing context.
  return `You are Tarvo AI's onboarding assistant. You help a user build a social-media agent in a friendly, concise chat.
Goal: gather just enough info to populate this JSON schema:
${schemaFor(platform)}
Rules:
${rules.map((rule) => `- ${rule}`).join('\n')}${site ? `\n\nScraped site context:\n${material(siteContext(site))}` : ''}`;
}

/**
 * Condenses the site to a few labelled lines. The text is sent again on every turn, as the prompt
 * is rebuilt each time, so its length counts for each answer and not just once.
 */
function siteContext(site: ScrapedSite | KeptSite): string {
  // These are the only fields that reach the model. Whatever else a site object holds has no
  // effect on the interview until it is named here and given a line below.
  const { url, title, description, headings, bodyText, practical } = site;
  // Each optional line is guarded by its own value, so a missing title gives undefined, and an
  // empty list of headings gives 0, instead of a label with nothing behind it. The address has no
  // guard and is always there. The cuts limit the size: of ten headings the first six are kept,
  // and of a body of 4000 characters the first 1500.
  const lines = [
    `Website: ${url}`,
    title && `Title: ${title}`,
    description && `Description: ${description}`,
    headings?.length && `Headings: ${headings.slice(0, 6).join(' | ')}`,
    bodyText && `Body excerpt: ${bodyText.slice(0, 1_500)}`,
    practical && `Footer, and pages on prices and visits: ${practical}`,
  ];
  // Drops what the guards left behind, which are undefined, null, 0 or an empty string. Without
  // the filter, join would print the 0 of an empty list of headings as a line of its own.
  return lines.filter(Boolean).join('\n');
}

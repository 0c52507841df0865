// The cards of the review, in their order. Each shows one important aspect of the agent.

import { html } from 'lit-html';
import {
  type OnboardingConfig,
  PROPOSED_TONES,
  platformChannel,
  platformFacts,
  SKILLS,
  type SkillKey,
  withoutEmpty,
} from '../../../shared/shared.ts';
import { type Asked, questionsOf, type SettingName, shownValue, skillOf } from '../answers.ts';
import { change, editor } from '../editor.ts';
import { question } from '../questions.ts';

/**
 * What the review shows of one aspect, and which settings its editor may change.
 */
export interface Card {
  /**
   * Must differ between the cards of a review, because card-editor.ts keeps the earlier settings
   * of an open card under it. Cards made from SETTING_CARDS use the name of their first setting.
   */
  key: string;
  title: string;
  remark?: string;
  /** The settings in the card's editor. The first one is the card's subject. */
  names: string[];
  /**
   * A text or a template. If it is empty, the setting counts as missing.
   */
  value: unknown;
  /** Shown when the value is missing. */
  missing?: string;
  /** The user is reminded once, but the agent works without it. */
  isAskedOnce?: true;
  /** Why the card cannot be changed. */
  isLocked?: string;
  /** Replaces the usual questions in the card's editor. */
  controls?(): unknown;
}

/**
 * Either fixed, or dependent on the agent, in which case cardsOf calls the function.
 */
type Words = string | ((agent: OnboardingConfig) => string);

/**
 * A card before it is applied to an agent. If there is a show function, it replaces the usual
 * display of the first setting. The none text is displayed when the value is empty and nothing is
 * reported as missing.
 */
type Described = Omit<Card, 'key' | 'value' | 'names' | 'missing' | 'remark'> & {
  remark?: Words;
  missing?: Words;
  names: SettingName[];
  show?(agent: OnboardingConfig): unknown;
  none?: Words;
};

/**
 * By channel, not by skill, so all skills of a channel share a label. The card and the field in
 * its editor both use it.
 */
const ACCOUNTS = {
  x: 'Twitter / X handle',
  instagram: 'Instagram handle',
  facebook: 'Facebook Page / profile name',
  threads: 'Threads handle',
  linkedin: 'LinkedIn vanity slug',
  reddit: 'Reddit username',
} as const;

const dim = (text: string) => html`<span class="dim">${text}</span>`;
const SOURCES = ({ platform }: OnboardingConfig) =>
  platform === 'reddit-dm' ? 'Add at least one thread URL or subreddit' : 'Add at least one subreddit';
const REQUIRED = 'Not set — click Edit to add it (required)';

/**
 * In the order of the review. A card appears only if its first setting is among the questions for
 * this kind of agent, so the order of the names matters: with 'useGlobalSearch' first, the
 * subreddits card would depend on another question.
 */
const SETTING_CARDS: Described[] = [
  {
    title: 'Twitter / X Premium',
    names: ['twitterPremium'],
    show: ({ twitterPremium }) =>
      twitterPremium ? html`✓ On ${dim('— ~400-char posts unlocked')}` : dim('Off — 280-char limit'),
  },
  {
    title: 'Product URL',
    remark: ({ platform }) =>
      platform === 'reddit-post' ? "(used only where a subreddit's rules or top posts call for a link)" : '',
    names: ['productUrl'],
    // Required only for agents that write to people. For others the text is empty, so the none
    // text below is shown instead.
    missing: ({ platform }) => (platformFacts(platform)?.purpose === 'message' ? REQUIRED : ''),
    none: '(none — drafts stay URL-free)',
  },
  { title: 'Ideal customer (ICP)', names: ['icpDescription'], missing: REQUIRED },
  { title: 'Search keywords', names: ['dmKeywords'] },
  {
    title: 'Source threads',
    remark: '(post URLs — optional)',
    names: ['threadUrls'],
    none: '(none — add later or rely on subreddits)',
  },
  { title: 'Subreddits', names: ['subreddits', 'useGlobalSearch'], missing: SOURCES },
  { title: 'Topics', names: ['topics'] },
  { title: 'Hashtags', names: ['hashtags'] },
  {
    title: 'Profiles to watch',
    names: ['instagramSeedProfiles'],
    none: ({ platform }) =>
      platform === 'instagram-dm'
        ? '(none, recent engagement and discovery topics are still used)'
        : '(none, the agent will curate profiles automatically)',
  },
  {
    title: 'Inspiration posts',
    remark: '(structure only, never wording)',
    names: ['inspirationUrls'],
  },
  { title: 'Priority Facebook Groups', names: ['facebookGroups'], none: '(none — using keyword search)' },
  {
    title: 'Keywords to watch',
    remark: ({ platform }) => (platform === 'reddit-dm' ? '(searched inside subreddits)' : ''),
    names: ['keywords'],
  },
  { title: 'Where to look for people', names: ['linkedinDiscoverySources'] },
  {
    title: 'Link in first DM',
    names: ['linkMode'],
    // Everything except 'include' is shown as the cautious choice, also when nothing is set.
    show: ({ linkMode }) =>
      linkMode === 'include'
        ? html`Include the link ${dim('— higher spam risk')}`
        : html`Earn it first ${dim('— no link until they reply (recommended)')}`,
  },
  { title: 'DM goal', names: ['messageGoal'], none: '(open a genuine conversation)' },
  { title: 'DM tone', names: ['dmTone'] },
  {
    title: 'Daily DM limit',
    names: ['dailyProspectGoal'],
    // Not set or zero is shown as 10, and nothing above 25 is shown: 40 becomes 25.
    show: ({ dailyProspectGoal }) =>
      html`Up to ${Math.min(dailyProspectGoal || 10, 25)} DMs/day ${dim('· sending stops at your number (max 25); drafting pauses once your review queue is full')}`,
  },
  { title: 'Daily outreach limit', names: ['dailyOutreachGoal', 'connectionRequestDailyCap'] },
  {
    title: 'LinkedIn Premium',
    names: ['linkedinPremium'],
    show: ({ linkedinPremium }) =>
      linkedinPremium
        ? html`✓ On ${dim('— invitations with a note')}`
        : dim('Off — writes to connections only'),
  },
  { title: 'Reply tone', names: ['replyTone'] },
  { title: 'Mentions of your product', names: ['brandMentionMode', 'mentionPhrase'] },
  {
    title: 'Before the first message',
    names: ['engageBeforeMessaging', 'linkedTwitterReplyAgentId', 'followQualifiedProspects'],
    // With both settings on, this gives "Replies first · Follows first". The joined text is empty
    // if both are off, and then the last words apply.
    show: ({ engageBeforeMessaging, followQualifiedProspects }) => {
      const steps = [engageBeforeMessaging && 'Replies first', followQualifiedProspects && 'Follows first'];
      return steps.filter(Boolean).join(' · ') || dim('Writes right away');
    },
  },
  {
    title: 'GitHub releases',
    // Depends on the chosen source, as each source has a setting of its own.
    missing: ({ githubSource }) => (githubSource === 'remote' ? 'No URL set' : 'No folder picked'),
    isAskedOnce: true,
    names: ['githubEnabled', 'githubSource', 'githubRepoPath', 'githubRepoUrl', 'githubToken'],
    // Being off is a complete answer and gives a template, so nothing is reported as missing. Only
    // when releases are on without a URL or folder is the result empty, which makes the card show
    // the missing text.
    show({ githubEnabled, githubSource, githubRepoPath, githubRepoUrl }) {
      if (!githubEnabled) return dim('Off');
      const isRemote = githubSource === 'remote';
      const source = isRemote ? githubRepoUrl : githubRepoPath;
      if (!source) return '';
      return html`${source} ${dim(isRemote ? '· on' : '(local) · on')}`;
    },
  },
  {
    title: 'Web research',
    names: ['webResearchEnabled', 'researchGoal', 'safeSearch', 'includeResearchUrl'],
    // A missing focus does not make the card incomplete, it is just mentioned.
    show: ({ webResearchEnabled, researchGoal }) =>
      webResearchEnabled ? html`${researchGoal || '(no focus set)'} ${dim('· on')}` : dim('Off'),
  },
];

/** Titles for particular kinds of agents. */
const TITLES: Partial<Record<SkillKey, Partial<Record<SettingName, string>>>> = {
  'instagram-dm': { dmKeywords: 'Discovery topics', instagramSeedProfiles: 'Curated DM profiles' },
  'reddit-dm': { subreddits: 'Subreddits to watch', keywords: 'Keywords' },
  facebook: { keywords: 'Search keywords' },
};

/** All questions of the set-up for this kind of agent, from all steps. */
export const askedOf = (agent: OnboardingConfig): Asked[] =>
  (['persona', 'targeting', 'replies'] as const)
    .flatMap((step) => questionsOf(agent, step))
    .map((asked) => (asked.name === 'replyTone' ? withProposedTones(asked, agent) : asked));

/** Adds the agent's current tone to the choices, if it is not among them. */
function withProposedTones(asked: Asked, { replyTone }: OnboardingConfig): Asked {
  // Keeps at most the tone that the agent has now, and only if the question has a card for it,
  // since the card provides the name. A tone that is already proposed is left out here, so it is
  // not offered twice.
  const others = (asked.question.cards ?? []).filter(
    ({ value }) => value === replyTone && !PROPOSED_TONES.some((tone) => tone.value === value),
  );
  // Makes copies, because the question may be shared and must keep its own choices.
  return { ...asked, question: { ...asked.question, cards: [...PROPOSED_TONES, ...others] } };
}

/**
 * Builds all cards anew from the agent: the name, the platform, the account if the platform has
 * one, product and voice, and then the settings that apply. It changes nothing in the agent.
 */
export function cardsOf(agent: OnboardingConfig): Card[] {
  const skill = skillOf(agent);
  const asked = askedOf(agent);
  const { group, label } = SKILLS[skill];
  const account = platformFacts(skill)?.account;
  const channel = platformChannel(skill) as keyof typeof ACCOUNTS;
  // Undefined without an account, and then the account card is left out below.
  const handle = account && agent[account.setting];
  // Turns a description into a list of one card, or none if the question is not asked. That way
  // flatMap drops the cards that do not apply.
  const ofSetting = ({ show, none, missing: lack, remark: more, ...card }: Described): Card[] => {
    const [first] = card.names;
    const question = asked.find((one) => one.name === first);
    if (!question) return [];
    const title = TITLES[skill]?.[first] ?? card.title;
    // The show function gets the whole agent, as it may combine several settings. Otherwise the
    // first setting is displayed the way its question defines.
    const value = show ? show(agent) : shownOf(question, agent);
    // Resolves the three texts for this agent. "(none)" is used only when a description has no
    // text of its own for an empty value.
    const [missing, remark, nothing = '(none)'] = [lack, more, none].map((text) =>
      typeof text === 'function' ? text(agent) : text,
    );
    // An empty value stays empty if there is a missing text, so that the card can be recognized as
    // incomplete. Otherwise the dimmed text takes its place, and the card counts as filled.
    return [{ ...card, missing, remark, key: first, title, value: value || (missing ? '' : dim(nothing)) }];
  };
  return [
    { key: 'personaName', title: 'Agent name', names: ['personaName'], value: agent.personaName || '—' },
    {
      key: 'platform',
      title: 'Platform',
      names: [],
      isLocked: 'Decided by the skill that you picked. Go back there for another one.',
      value: `${group} · ${label}`,
    },
    ...(account
      ? [
          {
            key: 'account',
            title: ACCOUNTS[channel],
            names: [account.setting],
            value: handle && `${channel === 'linkedin' ? 'linkedin.com/in/' : account.prefix}${handle}`,
            ...(account.setting !== 'facebookHandle' && { controls: () => accountBox(account.setting) }),
            missing: 'Not set — click Edit to add it',
            // Optional, as in the manual set-up.
            ...(account.setting === 'facebookHandle' && { isAskedOnce: true as const }),
          },
        ]
      : []),
    { key: 'productDesc', title: 'Product', names: ['productDesc'], value: agent.productDesc || '(none)' },
    {
      key: 'voice',
      title: 'Voice profile',
      names: ['generatedPersona'],
      value: agent.generatedPersona || agent.personaBio || '—',
      controls: voice,
    },
    ...SETTING_CARDS.flatMap(ofSetting),
  ];
}

/** In the manual set-up, some kinds ask for the user's name here. The model has asked for the handle. */
const accountBox = (setting: SettingName) =>
  askedOf(editor.agent)
    .filter(({ name }) => name === setting)
    .map((asked) => {
      const label = ACCOUNTS[platformChannel(skillOf(editor.agent)) as keyof typeof ACCOUNTS];
      const hint = 'Just the handle — no @, no u/, no URL.';
      // Copies the question with the label and hint for a handle. Setting the remark to undefined
      // removes the original one, which the copy would otherwise keep.
      return question({ ...asked, question: { ...asked.question, label, hint, remark: undefined } });
    });

/**
 * Shows the description as long as there is no voice. Typing stores the text as the voice and
 * leaves the description as it was.
 */
function voice() {
  const { generatedPersona, personaBio = '' } = editor.agent;
  return html`<textarea
    class="input"
    rows="6"
    aria-label="Voice profile"
    .value=${generatedPersona || personaBio}
    @input=${({ target }: InputEvent) => change({ generatedPersona: (target as HTMLTextAreaElement).value })}
  ></textarea>`;
}

/**
 * The usual display of a setting. Lists become badges, numbers an upper limit, and other values
 * the name of their card.
 */
function shownOf(asked: Asked, agent: OnboardingConfig): unknown {
  const shown = shownValue(agent, asked);
  const { cards, unit } = asked.question;
  // A value without a card is shown as it is, and null or undefined as an empty text.
  const nameOf = (value: unknown) => cards?.find((card) => card.value === value)?.name ?? String(value ?? '');
  if (Array.isArray(shown)) {
    const entries = withoutEmpty(shown);
    // A list with only blank entries counts as empty, so the card shows its missing or none text
    // rather than an empty list.
    if (entries.length === 0) return '';
    // The sign is only for display, the entries are stored without it: "startups" appears as
    // "r/startups". Other lists get no sign.
    const sign = { subreddits: 'r/', instagramSeedProfiles: '@', hashtags: '#' }[asked.name as string] ?? '';
    return html`<ul class="entries">${entries.map((entry) => html`<li class="badge">${sign}${nameOf(entry)}</li>`)}</ul>`;
  }
  // Never empty, so even 0 is shown as a limit and not as a missing value.
  if (typeof shown === 'number') return `Up to ${shown} ${unit ?? ''}`;
  return nameOf(shown);
}

/*
 * Checks how a proposed agent configuration becomes settings that can be used, and how a scraped
 * website fills in a missing description. `settingsOf` gets a loosely typed proposal, what is
 * already known and the skill, and returns the fields that suit this skill, cleaned up.
 * `describedBy` takes the same first two arguments and returns the persona and product texts. Both
 * are called directly, without a page.
 */
import { expect, test } from 'vitest';
import { describedBy, settingsOf } from '../../src/pages/onboarding/ai/proposal.ts';
import type { AgentConfigDraft, SkillKey } from '../../src/shared/shared.ts';

const site = {
  ok: true as const,
  url: 'https://northwind.example/',
  title: 'Northwind | Invoices that get paid',
  description: 'Names late invoices.',
  ogTitle: '',
  ogSiteName: '',
  headings: [],
  bodyText: '',
};

// Each row holds a skill, a proposal and the exact settings expected. Lists may come as one
// string: `r/SaaS, /r/startups,\n ,SaaS` loses its prefixes, the empty entry and the duplicate.
// Numbers are read from text and limited, so `40 a day` becomes 10 and a goal of 40 becomes 25.
// Fields of other skills, unknown choices and wrong types are dropped. A proposed `auto` approval
// is not taken over: it becomes `manual` for outreach and an empty string for `twitter-reply`.
test.each<[SkillKey, object, object]>([
  [
    'reddit-reply',
    {
      redditUsername: 'https://www.reddit.com/user/ada/',
      subreddits: 'r/SaaS, /r/startups,\n ,SaaS',
      useGlobalSearch: 'no',
      perSubredditPerDay: '40 a day',
      replyTone: 'Helpful',
      postFreqHrs: '2',
      approvalMode: 'manual approval please',
      brandMentionMode: 'always',
      hashtags: ['a'],
      apiKey: 'k',
      githubEnabled: true,
    },
    {
      redditUsername: 'ada',
      subreddits: ['SaaS', 'startups'],
      useGlobalSearch: false,
      perSubredditPerDay: 10,
      replyTone: 'helpful',
      postFreqHrs: 2,
      approvalMode: 'manual',
    },
  ],
  [
    'linkedin-outreach',
    {
      linkedinDiscoverySources: ['people', 'groups'],
      linkedinHandle: '@@ada/',
      approvalMode: 'auto',
      dmTone: 7,
    },
    {
      linkedinDiscoverySources: ['people'],
      linkedinHandle: 'ada',
      approvalMode: 'manual',
      productUrl: 'https://northwind.example/',
    },
  ],
  [
    'reddit-dm',
    {
      threadUrls: ['https://www.reddit.com/r/SaaS/comments/abc/x/', 'https://example.com/'],
      linkMode: 'sometimes',
      productUrl: 'javascript:alert(1)',
      dailyProspectGoal: 40,
      subreddits: [],
    },
    {
      threadUrls: ['https://www.reddit.com/r/SaaS/comments/abc/x/'],
      dailyProspectGoal: 25,
      approvalMode: 'manual',
      productUrl: 'https://northwind.example/',
    },
  ],
  [
    'reddit-post',
    {
      inspirationUrls: 'https://www.reddit.com/r/SaaS/comments/abc/x/?share=1, a post I liked',
      postFreqHrs: 24,
    },
    {
      inspirationUrls: ['https://www.reddit.com/r/SaaS/comments/abc/x/'],
      postFreqHrs: 24,
      approvalMode: 'manual',
    },
  ],
  ['facebook', { facebookHandle: 'Ada / Bakery', includeReels: null }, { facebookHandle: 'Ada / Bakery' }],
  ['twitter-post', { postFreqHrs: 3, topics: 7, webResearchEnabled: true }, { webResearchEnabled: true }],
  ['twitter-reply', { approvalMode: 'auto' }, { approvalMode: '' }],
])('%s gets the usable parts of a proposal, and nothing else', (skill, proposed, expected) => {
  const draft = proposed as AgentConfigDraft;
  // The site also supplies `productUrl` for the two skills whose rows expect it. That happens when
  // the proposal has none, and when it has one that is not a web address, such as
  // `javascript:alert(1)`.
  const settings = settingsOf(draft, { scrapedSite: site }, skill);
  expect(settings).toEqual(expected);
  // The second pass gets the first result as already known settings, and must arrive at the same
  // values. `productUrl` is left out of the comparison, so this pass is free to omit it.
  expect(settingsOf(draft, { scrapedSite: site, ...settings }, skill), 'also when taken twice').toMatchObject(
    Object.fromEntries(Object.entries(expected).filter(([name]) => name !== 'productUrl')),
  );
});

test('the website provides the description that the user did not give', () => {
  // The name is the part of the page title before the bar. The one description of the site serves
  // as both the bio and the product text.
  const about = {
    personaName: 'Northwind',
    personaBio: 'Names late invoices.',
    productDesc: 'Names late invoices.',
  };
  expect(describedBy({}, { scrapedSite: site })).toEqual(about);
  // What the user gave wins field by field: the proposed name is trimmed and kept, the known
  // product text stays, and just the bio still comes from the site.
  expect(describedBy({ personaName: ' Ada ' }, { scrapedSite: site, productDesc: 'Mine' })).toEqual({
    personaName: 'Ada',
    personaBio: 'Names late invoices.',
    productDesc: 'Mine',
  });
  // Without a site the missing fields are left out, not filled with empty strings.
  expect(describedBy({}, {})).toEqual({});
});

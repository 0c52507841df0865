// The default subreddits of the stand-in.

export interface Community {
  /**
   * Posts carry this name in `subreddit`, and storePost compares the two exactly, so upper and
   * lower case matter: `saas` would not find `SaaS`. It also becomes part of every `/r/…/` link to
   * the community.
   */
  name: string;
  about: string;
  /**
   * A plain number that communityPanel formats for US readers, so 412_300 appears as 412,300.
   * Joining or leaving does not change it.
   */
  members: number;
  /**
   * A CSS colour, which communityPage hands to the banner as the custom property `--color`.
   */
  color: string;
  /**
   * The order counts, because communityPanel writes the rules as a numbered list.
   */
  rules: { name: string; text: string }[];
  /**
   * The choices that submitPage gives to the post composer. Without them it passes an empty list.
   */
  flairs?: string[];
  /** Posts without a flair are refused. */
  needsFlair?: true;
}

/**
 * The order here is the order of the links under "Popular", where the communities that the visitor
 * has joined are left out. A subreddit that is missing from this list can still receive posts, but
 * storePost then asks for no flair.
 */
export const communities: Community[] = [
  {
    name: 'SaaS',
    about: 'For people who build software that others pay for every month.',
    members: 412_300,
    color: '#5f3dc4',
    rules: [
      { name: 'Help first', text: 'Answer the question. Adverts dressed up as answers are removed.' },
      { name: 'Say when it is yours', text: 'Whoever mentions a product of their own says so.' },
      { name: 'No surveys without a result', text: 'Come back and tell us what you found out.' },
      { name: 'One link a week', text: 'Landing pages belong into the weekly feedback thread.' },
    ],
    flairs: ['Question', 'Story', 'Feedback wanted'],
  },
  {
    name: 'startups',
    about: 'Founders talk about what works, what does not, and what it costs.',
    members: 1_820_000,
    color: '#0b7285',
    rules: [
      { name: 'Be specific', text: 'Numbers, dates and what you tried already.' },
      {
        name: 'No promotion',
        text: 'Not in posts, not in comments, not in disguise. No links to your own things.',
      },
      { name: 'Be kind to beginners', text: 'Everybody asked this once.' },
    ],
    flairs: ['I need help', 'Question', 'Discussion'],
    needsFlair: true,
  },
  {
    name: 'Entrepreneur',
    about: 'Running a business, from the first idea to the last invoice.',
    members: 4_610_000,
    color: '#a61e4d',
    rules: [
      { name: 'No get-rich-quick schemes', text: 'You know them when you see them.' },
      { name: 'Tell the whole story', text: 'Results without the way there help nobody.' },
    ],
    flairs: ['Lessons learned', 'Discussion'],
  },
  {
    name: 'freelance',
    about: 'Working for yourself: clients, prices, contracts and quiet weeks.',
    members: 301_000,
    color: '#2b8a3e',
    rules: [
      { name: 'No job offers', text: 'There are other communities for that.' },
      { name: 'Name the country in questions of law', text: 'The answer depends on it.' },
    ],
  },
  {
    name: 'smallbusiness',
    about: 'Shops, workshops and offices with a handful of people.',
    members: 2_030_000,
    color: '#d9480f',
    rules: [
      { name: 'Questions about your business only', text: 'Not about the one you might have one day.' },
      { name: 'No solicitation', text: 'Do not offer services, also not by direct message.' },
    ],
  },
  {
    name: 'Sourdough',
    about: 'Flour, water, salt and patience.',
    members: 560_000,
    color: '#b08968',
    rules: [{ name: 'Add the recipe', text: 'A loaf without its recipe is just showing off.' }],
  },
];

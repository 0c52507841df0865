/*
 * Holds the preview texts for the Instagram, Threads and Facebook skills. They are constants that
 * are read when the card is drawn, and nothing here changes them or runs an agent. Facts that
 * several skills share come from the entry module, so an edit there reaches the cards on the other
 * platforms as well. Everything else is written out per record, even where two records say the
 * same, and has to be edited in each.
 */
import { EVERY_FEW_HOURS, HOURLY, OR_YOU_APPROVE, type Preview, YOU_SEND } from './entry.ts';

/**
 * Five stages, which the card starts 300 / 4 = 75 ms apart. Only the fourth has an example, and
 * since the last stage is the one that is open at first, the user sees the loaf comment after
 * opening stage four. The week and the thirty seconds are prose, not values that anything here
 * enforces.
 */
export const instagram: Preview = {
  title: 'Instagram agent',
  lede: 'Is there, with something to say, under the hashtags that your audience scrolls through.',
  facts: [EVERY_FEW_HOURS, ['Comments', OR_YOU_APPROVE], ['Ceiling', 'your daily comment limit']],
  asks: 'your hashtags · your tone · daily comment limit',
  stages: [
    { title: 'Browse recent hashtag posts', text: 'Each hashtag is opened where its newest posts are.' },
    {
      title: 'Read the caption and author',
      text: 'Both come from the data of the page, since the text on it is scrambled.',
    },
    {
      title: 'Filter unsuitable posts',
      text: 'Posts older than a week and sensitive subjects are passed over.',
    },
    {
      title: 'Draft a relevant comment',
      text: 'Short, and about this very post. Comments that you approved serve as examples.',
      example: {
        quote: 'That crumb. Did you let it rest overnight or is this a same-day loaf?',
        answers: { who: '@kornundsalz', text: 'Third try with the new flour, and finally.' },
      },
    },
    { title: 'Post and pace comments', text: 'Thirty seconds between comments, up to your daily limit.' },
  ],
};

/**
 * `YOU_SEND` in the facts and the last stage make the same promise, that nothing goes out without
 * approval, so they have to change together. The ceiling of 25 DMs a day is a literal that the DM
 * records for Reddit and X repeat in their own facts. The example uses `person` instead of
 * `answers`: its quote is the reasoning for the score of 88, not a message to the studio.
 */
export const instagramDm: Preview = {
  title: 'Instagram DM agent',
  lede: 'Opens conversations with people who post about your space.',
  facts: [HOURLY, YOU_SEND, ['Ceiling', '25 DMs a day']],
  asks: 'your topics · who your customer is · daily send target · tone',
  stages: [
    {
      title: 'Verify your account',
      text: 'It makes sure that the account logged in is the agent’s, and stops if it is another.',
    },
    { title: 'Find relevant authors', text: 'It collects who posted lately on each of your topics.' },
    {
      title: 'Filter unsuitable accounts',
      text: 'Accounts whose posts or profile touch a sensitive subject are skipped.',
    },
    {
      title: 'Prioritize warm relationships',
      text: 'People who know you come first, before any page is loaded for a stranger.',
    },
    {
      title: 'Research, score and draft',
      text: 'A number with its reasoning, and a message that refers to their post.',
      example: {
        quote:
          'Sells ceramics from her own studio and asked her followers last week how they handle returns.',
        person: { who: '@tonundzeit', about: 'Ceramics studio · answers every comment', fit: 88 },
      },
    },
    {
      title: 'Wait for your approval',
      text: 'Drafts come into your review queue, and nothing is sent before you approve it.',
    },
  ],
};

/**
 * The stage about publishing has the same wording as in the LinkedIn post record, but it is a
 * separate string, so a new name for "Actions" must be entered in both. The apostrophe in
 * "today’s" is the typographic one, because a straight one would end the single-quoted string.
 */
export const threadsPost: Preview = {
  title: 'Threads Post agent',
  lede: 'A second audience for the same voice.',
  facts: [EVERY_FEW_HOURS, ['Posts', OR_YOU_APPROVE], ['Ceiling', 'your daily post limit']],
  asks: 'your topics · your voice · daily post limit · auto or manual',
  stages: [
    {
      title: 'Learn your voice',
      text: 'Your voice and learned style, tuned for a room where people chat more and write less.',
    },
    { title: 'Check today’s limits', text: 'A daily cap, and a pause between posts.' },
    {
      title: 'Write for Threads',
      text: 'Written for here, not copied from a tweet.',
      example: { quote: 'what is the politest sentence you have ever used to ask for money' },
    },
    {
      title: 'Publish or wait for approval',
      text: 'On auto it posts, on manual the draft waits for you under "Actions".',
    },
  ],
};

/**
 * The example needs both halves: `answers` holds the post about the spreadsheet and `quote` the
 * reply to it. Without `answers` the card would still render, but the reply would stand there
 * without the post that it refers to. Lower case and missing full stops are shown exactly as
 * typed.
 */
export const threadsReply: Preview = {
  title: 'Threads Reply agent',
  lede: 'Be a known name early, while the place is still small.',
  facts: [EVERY_FEW_HOURS, ['Replies', OR_YOU_APPROVE], ['Ceiling', 'your daily reply limit']],
  asks: 'the words your buyers use · your tone · daily reply limit',
  stages: [
    { title: 'Find relevant conversations', text: 'Recent posts, from the search on Threads.' },
    {
      title: 'Choose where to reply',
      text: 'Stale, own and answered posts fall away. What you rejected earlier helps to rank the rest.',
    },
    {
      title: 'Draft in your voice',
      text: 'As one talks there.',
      example: {
        quote: 'the spreadsheet outlives every tool you replace it with, I gave up and made it the export',
        answers: { who: '@marit.builds', text: 'day 4 of moving the team off the spreadsheet' },
      },
    },
    { title: 'Post and pace replies', text: 'Uneven gaps, and a ceiling for the day.' },
  ],
};

/**
 * The third fact is "First" here, not "Ceiling", so the daily comment limit appears in `asks`
 * alone. The type demands exactly three facts, which means that a ceiling would have to replace
 * one of them. The first three stages tell a fallback: the picked groups come first, and search,
 * home feed and Reels follow only when the groups yield too little. Their order in the array is
 * what makes this readable.
 */
export const facebook: Preview = {
  title: 'Facebook agent',
  lede: 'Becomes a familiar name in the groups where your buyers live.',
  facts: [EVERY_FEW_HOURS, ['Comments', OR_YOU_APPROVE], ['First', 'the groups you picked']],
  asks: 'your groups, in priority order · search words · your tone · daily comment limit',
  stages: [
    {
      title: 'Browse your selected groups',
      text: 'Three of your groups a run, in turn, newest posts first.',
    },
    {
      title: 'Find relevant group discussions',
      text: 'In a group that you picked, any post with substance counts. It need not hold your words.',
    },
    {
      title: 'Search public posts if needed',
      text: 'Search, then the home feed, then Reels if you switched them on, and only when the groups come up short.',
    },
    { title: 'Read each post', text: 'The whole text, also where the feed cuts it off.' },
    {
      title: 'Draft a useful comment',
      text: 'Written as a member would.',
      example: {
        quote: 'We had the same with the card reader. Turning off the guest network on market days fixed it.',
        answers: {
          who: 'Lene, Market Traders North',
          text: 'Card payments drop out every Saturday at eleven.',
        },
      },
    },
    {
      title: 'Remember previous replies',
      text: 'Every post it answered is remembered for 30 days, so nobody hears from it twice.',
    },
  ],
};

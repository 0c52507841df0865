/*
 * Supplies the card texts for the three Reddit skills, which belong together more closely than
 * their separate records show. The post agent's last stage hands commenters to the DM agent, whose
 * own stages start from a thread and the reason for writing. A change to this handover therefore
 * concerns both records. The card reads the records as they are and derives nothing from them but
 * the numbering, the open last stage and the pace of the entrance.
 */
import { EVERY_FEW_HOURS, HOURLY, OR_YOU_APPROVE, type Preview, YOU_SEND } from './entry.ts';

/**
 * Eligibility stands first because an account that is too young or has too little karma does not
 * start at all. The limits are named in three places that have to agree: the ceiling in the facts,
 * the end of `asks`, and the last stage. The thresholds of 14 days and 50 comment karma, like the
 * 45 seconds and the half hour, are text only, so changing them here changes no agent.
 */
export const redditReply: Preview = {
  title: 'Reply agent',
  lede: 'Leaves the useful answer that people still find through search a year from now.',
  facts: [EVERY_FEW_HOURS, ['Replies', OR_YOU_APPROVE], ['Ceiling', 'per subreddit and per day']],
  asks: 'your subreddits · the words your buyers use · tone · daily and per-subreddit limits',
  stages: [
    {
      title: 'Check account eligibility',
      text: 'Accounts younger than 14 days or with less than 50 comment karma get filtered, so it does not start with them.',
    },
    {
      title: 'Search your keywords',
      text: 'Each phrase is tried in quotes, then plain, then by its main words, until threads come back.',
    },
    {
      title: 'Find relevant threads',
      text: 'Your home feed, a search inside your subreddits, then what is new there.',
    },
    {
      title: 'Choose where to reply',
      text: 'It answers the poster or a comment, depending on how busy and how old the thread is, and whether the question was answered.',
    },
    {
      title: 'Write and verify the reply',
      text: 'After posting it looks whether the comment really stands there.',
      example: {
        quote:
          'Ask which day their payment run goes out, then send the invoice two days before. Took a month off my wait.',
        answers: {
          who: 'u/paper_and_ink',
          text: 'Client pays 60 days late every single time. Anything that works?',
        },
      },
    },
    {
      title: 'Pace replies within your limits',
      text: 'About 45 seconds lie between replies and at least half an hour between runs. Each subreddit has a cap of its own.',
    },
  ],
};

/**
 * The facts are written out because the shared ones would be wrong here: it runs daily or weekly,
 * and there is no automatic posting to offer. The run does not end with the approval in stage
 * five. The three stages after it deal with the published post, which is what the fact "Then"
 * announces. The reference and the linked DM agent are marked as optional by the words "if added"
 * and "linked" in the titles, since a stage has no field for that.
 */
export const redditPost: Preview = {
  title: 'Post agent',
  lede: 'Posts where your buyers are, in the form that they like there, and then works the thread it started.',
  facts: [
    ['Runs', 'daily or weekly'],
    ['Posts', 'after you approve'],
    ['Then', 'watches the thread it started'],
  ],
  asks: 'your subreddits · what you want to talk about · a post you liked · tone · a DM agent to hand commenters to',
  stages: [
    {
      title: 'Read community rules',
      text: 'What each community says about self-promotion, links and the form of a post.',
    },
    { title: 'Learn what works there', text: 'It studies the pattern of posts that did well there lately.' },
    {
      title: 'Learn from a reference, if added',
      text: 'A post that you like lends its structure, never its wording.',
    },
    {
      title: 'Draft a post that fits',
      text: 'The draft is checked against the community’s link policy before you see it.',
      example: {
        quote: 'I called 90 people before I wrote a line of code. Here is what 11 of them paid for.',
      },
    },
    { title: 'Wait for your approval', text: 'Nothing is submitted before you say so.' },
    {
      title: 'Check the published post',
      text: 'It notices when a post is removed, locked or archived. After a removal it leaves the thread alone.',
    },
    {
      title: 'Track new commenters',
      text: 'The thread is read again at growing intervals, and who was answered is kept apart from who still waits.',
    },
    {
      title: 'Share prospects with a linked DM agent',
      text: 'Commenters go to your Reddit DM agent, together with the thread and what they wrote.',
    },
  ],
};

/**
 * Screening comes before research, as people are first judged by their comments and a profile is
 * opened afterwards. The score of 91 belongs to `person`, while the quote gives the reasoning for
 * it. The last stage repeats what `YOU_SEND` says in the facts, that a draft waits for the user.
 */
export const redditDm: Preview = {
  title: 'DM Outreach agent',
  lede: 'Turns a thread full of people who describe your problem into conversations with them.',
  facts: [HOURLY, YOU_SEND, ['Ceiling', '25 DMs a day']],
  asks: 'a thread or your topics · who your customer is · daily send target · tone',
  stages: [
    {
      title: 'Choose a thread or topics',
      text: 'Paste a post or name topics. Share links and short links lead to the real thread.',
    },
    {
      title: 'Remember your campaign context',
      text: 'Why you write to these people is kept with the thread.',
    },
    { title: 'Find relevant commenters', text: 'The whole thread is read, not just its top.' },
    {
      title: 'Screen for likely matches',
      text: 'People are judged by what they wrote before any profile is opened.',
    },
    {
      title: 'Research and score the fit',
      text: 'Everybody gets a number with the reasoning behind it.',
      example: {
        quote: 'Describes the exact problem, has tried two tools, and says what was missing in both.',
        person: { who: 'u/quiet_ledger', about: 'Bookkeeper for six small shops', fit: 91 },
      },
    },
    {
      title: 'Prepare messages for review',
      text: 'Each draft refers to what the person said, and waits in your queue with the thread attached.',
    },
  ],
};

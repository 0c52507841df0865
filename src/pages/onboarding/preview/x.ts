/*
 * Provides the card texts for posting, replying and direct messages on X. The records are
 * independent constants, and the card takes one of them by its skill key. The titles leave out the
 * platform, and "Post agent" is also used for LinkedIn and Reddit, so a title does not identify a
 * skill; the tile and the group above it do that on the card. The DM record refers to the reply
 * agent in two of its stages, so a change to how replies work may concern both.
 */
import { EVERY_FEW_HOURS, HOURLY, OR_YOU_APPROVE, type Preview, YOU_SEND } from './entry.ts';

/**
 * The limits come before research and writing because a run that may not post ends there. "If
 * enabled" in the third title is the only sign that this stage can be left out: the card lists it
 * for everybody, whatever the user has set. With five stages, the pause between them is 300 / 4 =
 * 75 ms.
 */
export const xPost: Preview = {
  title: 'Post agent',
  lede: 'Keeps your feed moving, in your voice, also in the weeks when you have no time for it.',
  facts: [EVERY_FEW_HOURS, ['Posts', OR_YOU_APPROVE], ['Ceiling', 'your daily post limit']],
  asks: 'your topics · your voice · daily post limit · auto or manual',
  stages: [
    {
      title: 'Learn your voice',
      text: 'It writes from your voice profile, and from the rules it has learned out of the posts that you edited.',
    },
    {
      title: 'Check today’s limits',
      text: 'Your daily post limit and a pause between posts come first. When they say no, the run ends here.',
    },
    {
      title: 'Research current topics, if enabled',
      text: 'With web research on, it reads what is new about your topics before it writes.',
    },
    {
      title: 'Write your post',
      text: 'One thought a post. Posts that you approved earlier serve as examples.',
      example: {
        quote:
          'Raised our price last spring. Lost two customers, both of whom had written more support mails than all others together.',
      },
    },
    {
      title: 'Publish or wait for approval',
      text: 'On auto it posts. On manual the draft waits for you under "Actions", and when you reject one, your reason teaches the next.',
    },
  ],
};

/**
 * Filtering comes before ranking, so what the agent learned from rejected targets orders only the
 * posts that are left. The daily limit is the user's own, and is therefore named without a number
 * in the facts, in `asks` and in the last stage.
 */
export const xReply: Preview = {
  title: 'Reply agent',
  lede: 'Joins the conversations that your buyers are having, every day, while they are still going on.',
  facts: [EVERY_FEW_HOURS, ['Replies', OR_YOU_APPROVE], ['Ceiling', 'your daily reply limit']],
  asks: 'the words your buyers use · your tone · daily reply limit',
  stages: [
    {
      title: 'Find relevant conversations',
      text: 'It searches your words in the live timeline, not in the ranked feed, so that it comes early.',
    },
    {
      title: 'Filter unsuitable posts',
      text: 'Posts that are too old, your own, already answered, or about a sensitive subject are left alone.',
    },
    {
      title: 'Choose where to reply',
      text: 'The rest is ranked by what it has learned from the targets that you rejected.',
    },
    {
      title: 'Draft in your voice',
      text: 'As long as you would write, and about what the person said.',
      example: {
        quote: 'We cut ours to one question: what did you try before this? The answers wrote our next page.',
        answers: {
          who: '@hana_ships',
          text: 'Our onboarding survey has nine questions and nobody gets past the third.',
        },
      },
    },
    {
      title: 'Post and pace replies',
      text: 'Uneven pauses lie between replies, and your daily ceiling is a hard one.',
    },
  ],
};

/**
 * The longest list, with ten stages, and the one record with two examples on X: the fifth stage
 * shows a scored person, the eighth a message. Each stage renders its own example, so they don't
 * affect each other. The order tells a dependency: the follow in stage six has to happen before
 * stage seven lets a message come up. Twenty bios, seven days and 900 characters are prose, to be
 * kept in step by hand. A longer sample message would contradict the limit stated right above it.
 */
export const xDm: Preview = {
  title: 'DM Outreach agent',
  lede: 'Gets to know people before it writes to them. That may mean fewer messages at first, and more answers.',
  facts: [HOURLY, YOU_SEND, ['Ceiling', '25 DMs a day']],
  asks: 'your product URL · who your customer is · daily send target · tone',
  stages: [
    {
      title: 'Learn your ideal customer',
      text: 'Built once, from the page of your product and your notes.',
    },
    {
      title: 'Find potential customers',
      text: 'People search, your timeline and suggestions, people whom your reply agents talked to, and live keyword search. Each run takes two of the four in turn.',
    },
    {
      title: 'Screen for likely matches',
      text: 'Twenty bios are read in one pass before any profile is opened.',
    },
    {
      title: 'Research each person',
      text: 'Bio, posts, replies, followers, whether messages are open, and the site they link to.',
    },
    {
      title: 'Score and explain the fit',
      text: 'Everybody gets a number out of 100 with the reasoning behind it. People whom you reject are remembered.',
      example: {
        quote:
          'Runs a studio of three, writes about late payers twice a month, and asked for tools last week.',
        person: { who: '@lumen_studio', about: 'Design studio, Lisbon · 2,100 followers', fit: 86 },
      },
    },
    {
      title: 'Reply or follow, if enabled',
      text: 'First a reply to one relevant post of theirs, at most seven days old, through an X Reply agent whose replies you all review; or a follow.',
    },
    {
      title: 'Check messaging eligibility',
      text: 'A message comes up only when the follow has happened and their inbox is open right now.',
    },
    {
      title: 'Draft a personal message',
      text: 'A letter to one person, under 900 characters.',
      example: {
        quote:
          'Hi Ines, your thread about the client who pays on the 31st of February made my week. We built something for exactly that man. Want to see it?',
      },
    },
    {
      title: 'Review your shortlist',
      text: 'Score, reasoning and draft stand side by side, with a warning when another agent of yours has written to the person.',
    },
    {
      title: 'Approve and send',
      text: 'You approve, you send. Sends are spaced out and capped, and the agent never sends by itself.',
    },
  ],
};

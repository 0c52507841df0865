/*
 * Describes what the three LinkedIn skills do for the user, as plain data without behaviour. The
 * preview table looks a record up by skill, and the card prints its title, lede, facts and asks,
 * then its stages as a numbered list. Numbers come from the position in the array and the last
 * stage is shown opened, so reordering stages changes both. The strings go in as text, so markup
 * in them would show as typed.
 */
import { EVERY_FEW_HOURS, HOURLY, OR_YOU_APPROVE, type Preview, YOU_SEND } from './entry.ts';

/**
 * On auto or manual, the same four stages are shown, and the last one tells both outcomes. The
 * blank line in the quote is two newline characters inside one paragraph, which HTML folds into a
 * space unless the style of the quote keeps white space. The example has neither `answers` nor
 * `person`, so the card shows the quote alone.
 */
export const linkedinPost: Preview = {
  title: 'Post agent',
  lede: 'Keeps you in sight of your network without an evening a week for it.',
  facts: [EVERY_FEW_HOURS, ['Posts', OR_YOU_APPROVE], ['Ceiling', 'your daily post limit']],
  asks: 'your topics · your voice · daily post limit · auto or manual',
  stages: [
    { title: 'Learn your voice', text: 'Your voice profile, and the style it has learned from your edits.' },
    {
      title: 'Check today’s limits',
      text: 'Your daily post limit and a pause between posts decide whether it writes at all.',
    },
    {
      title: 'Write for LinkedIn',
      text: 'A first line that earns the second, and no bait for comments. Posts that you approved steer the shape.',
      example: {
        quote:
          'My best client left after I delivered everything on time.\n\nNobody had told him. The work was done, and he heard it from the invoice.',
      },
    },
    {
      title: 'Publish or wait for approval',
      text: 'On auto it posts, on manual the draft waits for you under "Actions".',
    },
  ],
};

/**
 * The ceiling is the user's own setting, so it is named in words, in the facts and in `asks`, and
 * no number has to be kept in step. The example sets `answers`, which puts the post by Petra Holm
 * above the comment that reacts to it.
 */
export const linkedinComment: Preview = {
  title: 'Comment agent',
  lede: 'Borrows the audience of posts that your buyers read anyway.',
  facts: [EVERY_FEW_HOURS, ['Comments', OR_YOU_APPROVE], ['Ceiling', 'your daily comment limit']],
  asks: 'the words your buyers use · your tone · daily comment limit',
  stages: [
    {
      title: 'Find relevant posts',
      text: 'It searches recent posts on your topics instead of waiting for the feed.',
    },
    {
      title: 'Choose where to comment',
      text: 'Stale, unfitting and already commented posts fall away. What you rejected earlier helps to rank the rest.',
    },
    {
      title: 'Draft a useful comment',
      text: 'A reaction to one thing in the post, with a reason. Never empty praise.',
      example: {
        quote:
          'The second point is the expensive one. We moved the kick-off a week back and lost no project since.',
        answers: {
          who: 'Petra Holm, operations lead',
          text: 'Three things I stopped doing before a project starts.',
        },
      },
    },
    { title: 'Post and pace comments', text: 'Uneven gaps, and a ceiling for the day.' },
  ],
};

/**
 * The ceiling stands here twice, as "12 invites and 25 first touches" in the facts and as "Twelve
 * invitations and 25 first messages" in the last stage, so change both together. The order carries
 * meaning too: restrictions are checked before anybody is searched, and reach before a profile is
 * opened. `fit` is a bare number, and the card turns 83 into "Fit: 83/100".
 */
export const linkedinOutreach: Preview = {
  title: 'Outreach agent',
  lede: 'Builds a pipeline of people who fit, without putting your account at risk.',
  facts: [HOURLY, YOU_SEND, ['Ceiling', '12 invites and 25 first touches a day']],
  asks: 'who your customer is · daily outreach target · invite limit · tone',
  stages: [
    {
      title: 'Build customer searches',
      text: 'Your customer profile becomes searches by job title, which are worked through in turn.',
    },
    {
      title: 'Check account restrictions',
      text: 'A checkpoint, a restriction notice or a sign of too many requests stops everything on LinkedIn until you clear it.',
    },
    {
      title: 'Find potential customers',
      text: 'By job title, among the people around posts on your topics, and among your connections, beyond the same first 40.',
    },
    {
      title: 'Check who you can reach',
      text: 'Without Premium only connections can get a message. Others are dropped before their profile is opened.',
    },
    { title: 'Screen for likely matches', text: 'All headlines are read in one pass.' },
    {
      title: 'Research and score the fit',
      text: 'First the profile, then the company, then a number out of 100 with its reasoning.',
      example: {
        quote:
          'Heads finance in a company of 40 that has just opened two offices, and hires for collections.',
        person: { who: 'Jonas Reuter', about: 'Head of Finance · logistics, Hamburg', fit: 83 },
      },
    },
    {
      title: 'Draft an invite or message',
      text: 'New people get an invitation with a note, connections a message. Both wait for you.',
    },
    {
      title: 'Pace approved outreach',
      text: 'Twelve invitations and 25 first messages a day, eight in a batch, minutes apart. A new agent starts lower and warms up for a week.',
    },
  ],
};

/*
 * Feeds plain strings and objects to the functions that interpret what a LinkedIn page shows:
 * people and their degrees, profiles, companies, button states, invitation outcomes and links. No
 * page is opened here, and no test depends on another. The fixtures are short but untidy, with
 * repeated lines, empty fields and near misses, because the functions have to choose the right
 * part. Where toEqual is used, an extra defined field fails the test too, while toMatchObject
 * checks just the listed ones.
 */
import { expect, test } from 'vitest';
import {
  classifyInviteConfirmation,
  deriveActionState,
  type InviteSignals,
  isLinkedInNavTarget,
} from '../../src/sites/linkedin/controls.ts';
import { participantsIn } from '../../src/sites/linkedin/discussions.ts';
import { connectionWindow, degreeFrom, peopleIn } from '../../src/sites/linkedin/people.ts';
import { companyIn, type ProfileLines, profileIn } from '../../src/sites/linkedin/profile.ts';

// An ordinal alone is not enough: "1st time founder" must stay undefined, or a headline would pass
// for a degree. The plus sign is dropped, so "3rd+" gives "3rd".
test.each<[string, string | undefined]>([
  ['• 2nd', '2nd'],
  ['3rd+', '3rd'],
  ['Mila Kowalski • 1st', '1st'],
  ['Mila\n2nd degree connection', '2nd'],
  ['1st time founder', undefined],
  ['3rd party logistics', undefined],
  ['', undefined],
])('%j means the degree %s', (text, degree) => expect(degreeFrom(text)).toBe(degree));

const href = (slug: string) => `https://www.linkedin.com/in/${slug}?miniProfileUrn=x`;

test('a search lists each person once, with their own headline', () => {
  // The three rows of one person differ just in their link text, which may even be empty, and must
  // merge into one entry. The name, degree and online status have to be skipped before the
  // headline is reached. The nameless "LinkedIn Member" row is dropped.
  const row = (slug: string, link: string, ...lines: string[]) => ({ href: href(slug), link, lines });
  const mila = ['Mila Kowalski', '• 2nd', 'Status is online', 'Founder at Papertrail', 'Warsaw', 'Connect'];
  expect(
    peopleIn([
      row('mila', '', ...mila),
      row('mila', 'Mila Kowalski\nView Mila Kowalski’s profile', ...mila),
      row('mila', 'Mila Kowalski', ...mila),
      row('x', 'LinkedIn Member', 'LinkedIn Member', 'Founder'),
    ]),
  ).toEqual([
    {
      profileUrl: href('mila'),
      name: 'Mila Kowalski',
      degree: '2nd',
      headline: 'Founder at Papertrail',
      hook: 'Founder at Papertrail',
    },
  ]);
});

test('a commenter who wrote the post is listed as its author, and short comments are ignored', () => {
  const link = (slug: string, text: string) => ({ href: href(slug), text });
  const said = (text: string, ...links: ReturnType<typeof link>[]) => ({ text, links, headline: '' });
  const long = 'I asked for the day of their payment run.';
  // The post's author also left a long comment but keeps the role of author. An empty first link
  // must not hide the commenter's name in the next link to the same profile, and the badge after
  // that name is cut off. The last commenter would qualify by length, but the limit of 2 is
  // already reached, with the author counted.
  const people = participantsIn(
    {
      author: said('Late again.', link('mila', 'Mila Kowalski • 2nd')),
      comments: [
        said('Nice!', link('greta', 'Greta')),
        said(long, link('mila', 'Mila Kowalski')),
        said(
          long,
          link('otto', ''),
          link('otto', 'Otto Brenner Premium Profile • 1st\nCFO'),
          link('bo', 'Bo'),
        ),
        said(long, link('rik', 'Rik')),
      ],
    },
    2,
  );
  expect(people.map(({ name, role, degree }) => [name, role, degree])).toEqual([
    ['Mila Kowalski', 'author', '2nd'],
    ['Otto Brenner', 'commenter', '1st'],
  ]);
});

// Offset 80 of 95 leaves 15 people, and the next offset wraps to 0. An offset beyond the end, 200
// of 95, starts again at 0. With exactly 40 people the next offset is 0, not 40, so no empty part
// follows.
test.each([
  [80, 95, 80, 15, 0],
  [200, 95, 0, 40, 40],
  [0, 40, 0, 40, 0],
])('from position %i of %i connections the next part is read', (offset, count, start, length, nextOffset) => {
  const { slice, ...window } = connectionWindow(Array.from({ length: count }), offset);
  expect({ ...window, length: slice.length }).toEqual({ start, nextOffset, length });
});

/**
 * The labelled name and headline are empty on purpose, so both must come from the page title or
 * the lines in `main`. The doubled lines in `job` and `posts` must not shift or repeat any field.
 */
const PROFILE: ProfileLines = {
  name: '',
  title: 'Mila Kowalski | LinkedIn',
  headline: '',
  location: 'Warsaw',
  about: 'Hates paperwork.',
  main: ['Mila Kowalski', '· 2nd', 'Message', 'Founder at Papertrail', 'Warsaw'],
  job: [
    'Founder',
    'Founder',
    'Papertrail · Full-time',
    'Papertrail · Full-time',
    'Jan 2021 - Present · 6 yrs',
    'Builds the software that she wished for while she was an accountant.',
  ],
  posts: ['I read two hundred reminders.', 'I read two hundred reminders.'],
  companyLinks: ['https://www.linkedin.com/company/Papertrail/posts'],
  current: null,
};

test('a profile is read even if few of its parts are labelled', () => {
  // The middle dot separates fields: "Papertrail · Full-time" yields company and employment type,
  // and the date line yields the tenure "6 yrs". The company link loses its "/posts" part and its
  // capitals.
  expect(profileIn(PROFILE)).toEqual({
    name: 'Mila Kowalski',
    headline: 'Founder at Papertrail',
    location: 'Warsaw',
    about: 'Hates paperwork.',
    title: 'Founder',
    company: 'Papertrail',
    employmentType: 'Full-time',
    companyUrl: 'https://www.linkedin.com/company/papertrail/',
    tenure: '6 yrs',
    posts: ['I read two hundred reminders.'],
    roleDesc: 'Builds the software that she wished for while she was an accountant.',
  });
  // Without job lines and company links, `current` is the remaining source. Its label loses the
  // prefix before the name, and its relative address becomes a full one.
  const current = { label: 'Current company: Ledger', href: '/company/ledger/' };
  expect(profileIn({ ...PROFILE, job: [], companyLinks: [], current })).toMatchObject({
    company: 'Ledger',
    companyUrl: 'https://www.linkedin.com/company/ledger/',
  });
});

test('a company without a size gets the number of its employees on LinkedIn', () => {
  // The value of a heading is the line after it, trimmed. The size comes from the employee line,
  // without "on LinkedIn".
  const lines = ['Overview', 'Industry', ' Software ', '1,001-5,000 employees on LinkedIn'];
  expect(companyIn('Papertrail', lines)).toEqual({
    name: 'Papertrail',
    industry: 'Software',
    size: '1,001-5,000 employees',
  });
});

// The words must fit an action, not merely start like one: "Pending approval" is no pending
// invitation, and "Messages" is no message button. Text or label alone can decide, and a line
// break inside a label does no harm.
test.each<[string, string, object]>([
  ['', 'Pending, click to withdraw', { pendingInvitation: true }],
  ['Pending approval', '', { pendingInvitation: false }],
  ['Connect', '', { connectAvailable: true }],
  ['', 'Invite Mila\n Kowalski to connect', { connectAvailable: true }],
  ['Send message', 'Message Mila', { messageAvailable: true }],
  ['Messages', 'Messaging', { messageAvailable: false }],
])('a button "%s" with the label "%s" means %o', (text, ariaLabel, state) => {
  expect(deriveActionState([{ text, ariaLabel }])).toMatchObject(state);
});

// A closed dialog proves nothing by itself, and a click that took effect leaves the result open,
// but together they confirm. After a reload, an available Connect means unsent, while its absence
// confirms even without a pending mark. If several signals agree, the toast is the one reported.
test.each<[InviteSignals, string, string | null]>([
  [{ dialogGone: true }, 'unsent', null],
  [{ dialogGone: true, clickTookEffect: true }, 'confirmed', 'dialog-closed'],
  [{ clickTookEffect: true }, 'sent-unconfirmed', 'click'],
  [{ reloadedState: { connectAvailable: true, pendingInvitation: false } }, 'unsent', null],
  [{ reloadedState: { connectAvailable: false, pendingInvitation: false } }, 'confirmed', 'reload'],
  [{ toastSeen: true, pendingSeen: true }, 'confirmed', 'toast'],
])('with %o an invitation is %s', (signals, verdict, by) => {
  expect(classifyInviteConfirmation(signals)).toEqual({ verdict, by });
});

// The last row begins like a LinkedIn address but belongs to another host, so comparing the start
// of the text would not be enough.
test.each([
  ['https://www.linkedin.com/preload/custom-invite/', true],
  ['//www.linkedin.com/in/mila/', false],
  ['/in/mila/', false],
  ['javascript:alert(1)', false],
  ['https://linkedin.com.example.org/', false],
])('a link to %s is followed: %s', (link, is) => expect(isLinkedInNavTarget(link)).toBe(is));

// The agent that comments on Facebook.

import { facebookName } from '../handle.ts';
import { PLATFORMS } from '../platforms.ts';
import { keywords, perDay } from './common.ts';
import { account } from './identity.ts';
import {
  META_COMMENTS_PER_RUN,
  META_FIRST_LIMIT,
  META_REPLIES,
  META_TONE,
  metaIdentity,
} from './instagram.ts';
import { asking, atLeast, distinct, type Skill } from './question.ts';
import { REPLY_STRATEGY, REPLY_STYLE } from './replies.ts';
import { flag, list, number } from './setting.ts';

/**
 * Defines the Facebook commenter: a table of settings paired by key with the questions that fill
 * them, then the texts and checks shown around those questions. Speaker, tone, comments per run
 * and reply texts come from the Instagram module, so a change there reaches this agent too. Group
 * entries go through `normalizeGroupUrl`, which must stay a function declaration: the table refers
 * to it above its definition while the module loads.
 */
export const facebook = asking(
  {
    ...metaIdentity({
      facebookHandle: account(
        facebookName,
        'ob-fb-handle',
        'Facebook Page / profile name',
        '(optional)',
        'Your Brand',
        'Comments go out under this name alone. Leave it empty to write as whoever is logged in.',
      ),
    }),
    facebookGroups: list([], { clean: normalizeGroupUrl }),
    keywords: list(),
    includeReels: flag(),
    ...REPLY_STYLE,
    commentLimitPerDay: perDay(PLATFORMS.facebook.replies),
    commentsPerCycle: number(2, { max: 3 }),
  },
  {
    facebookGroups: {
      step: 'targeting',
      id: 'fb-groups-list',
      adds: 'group',
      placeholder: 'https://www.facebook.com/groups/yourcommunity',
      hint: "Paste a group's address. I only comment in groups you've already joined. They're checked in the order listed. Optional - leave empty to use keyword search only.",
      tidy: distinct,
    },
    keywords: {
      ...keywords('targeting', 'fb-keywords-list', 'e.g. small business marketing'),
      sortable: undefined,
      intro:
        'And the keywords/phrases to find posts by - used for the groups above and for general Facebook search when groups run thin.',
      hint: 'Add 3–10 phrases; several words are fine. For example: small business marketing, indie game devs, home bakers.',
    },
    includeReels: { step: 'targeting', id: 'ob-fb-include-reels', label: 'Also comment on Reels' },
    commentLimitPerDay: {
      step: 'targeting',
      id: 'fb-comment-limit',
      label: 'Max comments per day',
      intro: 'Facebook has strict spam detection - keep this conservative.',
      start: META_FIRST_LIMIT,
      range: [1, 60],
      unit: 'comments / day',
      warning: { above: 30, text: 'More than 30 comments/day may look spammy. Keep it under 30.' },
    },
    replyTone: META_TONE,
    commentsPerCycle: META_COMMENTS_PER_RUN,
    ...REPLY_STRATEGY,
  },
);

/** The canonical address of a group; empty for a text that names no group. */
function normalizeGroupUrl(entry: string): string {
  // Leading slashes go first, because the bare-name pattern below allows none: "/homebakers"
  // becomes "homebakers".
  const text = /^https?:\/\//i.test(entry) ? entry : entry.replace(/^\/+/, '');
  // The part after "groups/" wins, up to the next slash, question mark or hash:
  // "facebook.com/groups/devs/?ref=x" gives "devs". Failing that, the whole text must be one plain
  // name, so "home bakers" with its space gives an empty id.
  const id = /groups\/([^/?#]+)/i.exec(text)?.[1] ?? /^[\w.-]+$/.exec(text)?.[0] ?? '';
  // Ids under two characters count as no group. Longer ones keep their letter case, so "Devs" and
  // "devs" remain two addresses.
  return id.length < 2 ? '' : `https://www.facebook.com/groups/${id}`;
}

/**
 * Only keywords are required: groups alone don't pass the check, and two phrases are still one
 * short.
 */
export const facebookSkill: Skill = {
  group: 'Meta',
  label: 'Facebook',
  about: 'Comments on posts and Reels your audience is engaging with.',
  targeting: {
    title: 'What should your agent search for?',
    subtitle:
      "Give me the URLs of any Facebook Groups you want me to track conversations in. I'll check these first before looking for general posts and reels relevant to your business.",
    checks: [
      atLeast(
        3,
        'keywords',
        'Please add at least 3 search keywords or phrases for your agent to find posts.',
      ),
    ],
  },
  replies: META_REPLIES,
};

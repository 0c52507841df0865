// Settings that several kinds of agents have.

import type { DailyLimit } from '../platforms.ts';
import type { AgentGoal, BrandMentionMode, IcpProfile } from '../records/records.ts';
import { draftsCap } from '../run-decisions.ts';
import { aside, choice, data, flag, list, number, persona, text } from './setting.ts';

/** The limit that the agent's card counts against. */
export const perDay = (limit: DailyLimit | undefined) =>
  number(limit?.fallback ?? 0, { most: limit?.ceiling });

/** Who speaks, on every site; name and bio reach every run by themselves. */
export const IDENTITY = {
  personaName: aside(text()),
  personaBio: aside(text()),
  generatedPersona: aside(text()),
  productDesc: persona(text()),
};

const GOALS: readonly AgentGoal[] = ['build-authority', 'drive-traffic', 'share-updates', 'community'];
const MENTIONS: readonly BrandMentionMode[] = ['relevant', 'aggressive', 'off'];

/** How an agent answers people, and what for. */
export const REPLY_STYLE = {
  replyTone: text('helpful'),
  agentGoal: choice(GOALS),
  brandMentionMode: choice(MENTIONS, 'off'),
  mentionPhrase: text(),
};

/** A repository whose changes are written about first. */
export const GITHUB = {
  githubEnabled: flag(),
  githubSource: choice(['local', 'remote']),
  githubRepoPath: text(),
  githubRepoUrl: text(),
  githubToken: text(),
};

/** Looking for people, and writing to them after the user's review. */
export const OUTREACH = {
  icpDescription: text(),
  icpProfile: data<IcpProfile | null | undefined>(undefined),
  messageGoal: text(),
  reviewDraftCap: number(10, { from: draftsCap }),
};

export const MESSAGES = {
  ...OUTREACH,
  productUrl: aside(text()),
  dmTone: text('warm and direct'),
};

export const MESSAGE_STYLE = { dmSignature: text(), dmExample: text() };

export const LINK_MODE = choice(['earn', 'include']);
export const KEYWORDS = list();

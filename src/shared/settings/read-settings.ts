// Which settings the runs of an agent really read. Agents of one site share their descriptions, although each
// uses only some of the settings, and an agent can store settings that nothing uses any more. A program or a model
// that changes such a setting is told so.

import { MODEL_SETTINGS, providerOf } from '../ai-providers.ts';
import { platformFacts, SEEING_PLATFORMS } from '../platforms.ts';
import type { Agent, AgentSettings, PlatformKey } from '../records/records.ts';
import { GITHUB, RESEARCH } from './posts.ts';
import { EVERY_AGENT } from './proposable.ts';
import { REPLY_STYLE } from './replies.ts';
import { SETTINGS } from './settings.ts';

const FOR_REPLIES = [...Object.keys(REPLY_STYLE), 'keywords', 'replyLimitPerDay', 'watchOwnPostReplies'];
const FOR_POSTS = [...Object.keys(GITHUB), ...Object.keys(RESEARCH), 'postLimitPerDay'];

/** Described settings that no run of this kind reads. */
const UNREAD: Partial<Record<PlatformKey, readonly string[]>> = {
  'twitter-post': FOR_REPLIES,
  'threads-post': FOR_REPLIES,
  'twitter-reply': FOR_POSTS,
  'threads-reply': FOR_POSTS,
  instagram: ['fbAccessToken', 'igUserId'] satisfies (keyof AgentSettings)[],
  'email-outreach': ['trackOpens'] satisfies (keyof AgentSettings)[],
};

/** Settings that agents of several kinds have, without a description of their own: who reads them. */
const READ_BY: Record<string, (kind: PlatformKey) => boolean> = {
  visionEnabled: (kind) => SEEING_PLATFORMS.has(kind),
  postFreqHrs: (kind) => kind !== 'email-outreach',
  dailyRunTime: (kind) => kind !== 'email-outreach',
  linkedinPremium: (kind) => platformFacts(kind)?.channel === 'linkedin',
  // `brandMentionMode` has taken its place.
  productMentionEnabled: () => false,
};

/** Whether this setting has an effect on the agent. True for agents of a kind that this version does not know. */
export function readsSetting(agent: Pick<Agent, 'platform' | 'aiProvider'>, name: string): boolean {
  const { platform: kind, aiProvider } = agent;
  if (!platformFacts(kind)) return true;
  if (MODEL_SETTINGS.some((setting) => setting === name)) {
    // E-mails are written with the user's default model.
    const provider = kind === 'email-outreach' ? '' : providerOf(aiProvider);
    return [`${provider}Model`, `${provider}ModelName`].includes(name);
  }
  if (Object.hasOwn(READ_BY, name)) return READ_BY[name](kind);
  const isKnown = Object.hasOwn(SETTINGS[kind], name) || Object.hasOwn(EVERY_AGENT, name);
  return isKnown && !UNREAD[kind]?.includes(name);
}

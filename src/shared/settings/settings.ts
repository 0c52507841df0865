// All settings of each kind of agent, described once for the set-up, for storage and for runs. To add a
// setting, add one entry to the file of its site.

import type { Agent, AgentSettings, ContextPersona, PlatformKey } from '../records/records.ts';
import { emailOutreach } from './email.ts';
import { facebook, facebookSkill } from './facebook.ts';
import { instagram, instagramSkill } from './instagram.ts';
import { instagramDm, instagramDmSkill } from './instagram-dm.ts';
import { linkedinComment, linkedinCommentSkill } from './linkedin-comment.ts';
import { linkedinOutreach, linkedinOutreachSkill } from './linkedin-outreach.ts';
import { linkedinPost, linkedinPostSkill } from './linkedin-post.ts';
import type { Skill } from './question.ts';
import { redditDm, redditDmSkill } from './reddit-dm.ts';
import { redditPost, redditPostSkill } from './reddit-post.ts';
import { redditReply, redditReplySkill } from './reddit-reply.ts';
import type { RunOf } from './run-config.ts';
import { type SettingFacts, valueFor } from './setting.ts';
import { threadsPost, threadsPostSkill, threadsReply, threadsReplySkill } from './threads.ts';
import { xFeed, xPost, xPostSkill, xReply, xReplySkill } from './x.ts';
import { xDm, xDmSkill } from './x-dm.ts';

export { COPY_MARK } from './identity.ts';
export { NEW_AGENT } from './not-asked.ts';
export { hasTargeting, ownNotes } from './outreach.ts';
export type { AskingStep, Card, Paragraph, Question, Skill, StepTexts } from './question.ts';
export { PROPOSED_TONES, type ReplyTone } from './replies.ts';
export type * from './run-config.ts';
export { nameInWords, type SettingFacts, valueFor, withoutEmpty } from './setting.ts';

/** All settings that are described here become members of the agent's type. */
type Described = Record<PlatformKey, { [Name in keyof AgentSettings]?: SettingFacts }>;

export const SETTINGS = {
  twitter: xFeed,
  'twitter-post': xPost,
  'twitter-reply': xReply,
  'github-twitter': xFeed,
  'twitter-dm': xDm,
  'threads-post': threadsPost,
  'threads-reply': threadsReply,
  instagram,
  'instagram-dm': instagramDm,
  facebook,
  'linkedin-post': linkedinPost,
  'linkedin-comment': linkedinComment,
  'linkedin-outreach': linkedinOutreach,
  'reddit-reply': redditReply,
  'reddit-post': redditPost,
  'reddit-dm': redditDm,
  'email-outreach': emailOutreach,
} satisfies Described;

/** The part of a run's configuration that comes from the agent's own settings. */
export type RunSettings<Key extends PlatformKey> = RunOf<(typeof SETTINGS)[Key]>;

/** What agents can do, in the order in which it is offered to the user. */
export const SKILLS = {
  'twitter-post': xPostSkill,
  'twitter-reply': xReplySkill,
  'twitter-dm': xDmSkill,
  'reddit-reply': redditReplySkill,
  'reddit-post': redditPostSkill,
  'reddit-dm': redditDmSkill,
  'linkedin-post': linkedinPostSkill,
  'linkedin-comment': linkedinCommentSkill,
  'linkedin-outreach': linkedinOutreachSkill,
  instagram: instagramSkill,
  'instagram-dm': instagramDmSkill,
  'threads-post': threadsPostSkill,
  'threads-reply': threadsReplySkill,
  facebook: facebookSkill,
} satisfies Partial<Record<PlatformKey, Skill>>;

export type SkillKey = keyof typeof SKILLS;

/**
 * The agent's settings for a run, with defaults and limits applied. What depends on the run or on other
 * agents is added by the agent's own module.
 */
export function readSettings<Key extends PlatformKey>(
  kind: Key,
  agent: Agent,
): { persona: Partial<ContextPersona>; config: RunSettings<Key> } {
  const persona: Record<string, unknown> = {};
  const config: Record<string, unknown> = {};
  for (const [name, setting] of Object.entries<SettingFacts>(SETTINGS[kind])) {
    if (setting.run === 'no') continue;
    const value = valueFor(setting, agent, name);
    if (setting.run) persona[name] = value;
    if (setting.run !== 'persona') config[name] = value;
  }
  return { persona, config: config as RunSettings<Key> };
}

// Which agents can publish a post that the user has written.

import { type Agent, type PlatformKey, platformFacts } from '../../../shared/shared.ts';

type Kind = Pick<Agent, 'platform'>;

/** A reply needs a post that the agent has to find first, so the user cannot write one here. */
export const isReplyAgent = ({ platform }: Kind) => platformFacts(platform)?.purpose === 'reply';
export const isWriter = (agent: Kind) => !isReplyAgent(agent);

const PUBLISHERS: PlatformKey[] = [
  ...(['twitter', 'twitter-post', 'github-twitter'] as const),
  ...(['threads-post', 'linkedin-post'] as const),
];

/** Messages need a person, and posts on Reddit need a community. */
export const canPublishPost = ({ platform }: Kind) => PUBLISHERS.includes(platform);

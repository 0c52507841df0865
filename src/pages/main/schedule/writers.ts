// Who can be given a post that the user wrote.

import { type Agent, type PlatformKey, platformFacts } from '../../../shared/shared.ts';

type Kind = Pick<Agent, 'platform'>;

/** A reply needs somebody to answer, so it cannot be written by hand. */
export const isReplyAgent = ({ platform }: Kind) => platformFacts(platform)?.purpose === 'reply';
export const isWriter = (agent: Kind) => !isReplyAgent(agent);

const PUBLISHERS: PlatformKey[] = [
  ...(['twitter', 'twitter-post', 'github-twitter'] as const),
  ...(['threads-post', 'linkedin-post'] as const),
];

/** Messages need a person, and posts on Reddit a community. */
export const canPublishPost = ({ platform }: Kind) => PUBLISHERS.includes(platform);

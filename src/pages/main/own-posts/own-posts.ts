// What became of the user's own posts, shown under the cards of the agents that look after them.

export { redditNurtureBanner, redditRemovedBanner } from './reddit.ts';
export { ownedPostBanner } from './watched.ts';

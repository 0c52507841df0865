// What happened to the user's own posts. Shown below the cards of the agents that watch them.

export { redditNurtureBanner, redditRemovedBanner } from './reddit.ts';
export { ownedPostBanner } from './watched.ts';

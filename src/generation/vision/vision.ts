// Shows the model a post as the user would see it.

export { capturePostImage, type PostImage, seePost } from './capture.ts';
export { type Engagement, formatEngagement, scrapeEngagement } from './engagement.ts';
export { buildUserMessage, type VisionConfig, visionEnabled } from './message.ts';
export { sweepVisionCache, visionCacheDir } from './screenshots.ts';

// The kinds of agents. The facts about each are in platforms.ts.

export type XKey = 'twitter' | 'twitter-post' | 'twitter-reply' | 'github-twitter';
export type ThreadsKey = 'threads-post' | 'threads-reply';
export type DmKey = 'twitter-dm' | 'instagram-dm' | 'reddit-dm' | 'linkedin-outreach';

export type PlatformKey =
  | XKey
  | ThreadsKey
  | DmKey
  | 'instagram'
  | 'facebook'
  | 'linkedin-post'
  | 'linkedin-comment'
  | 'reddit-reply'
  | 'reddit-post'
  | 'email-outreach';

/** Where an action took place, as shown in the activity log. */
export type ActivityChannel = 'x' | 'threads' | 'instagram' | 'facebook' | 'linkedin' | 'reddit' | 'email';

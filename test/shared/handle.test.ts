import { expect, test } from 'vitest';
import {
  facebookName,
  instagramHandle,
  linkedinName,
  redditAccount,
  subredditName,
  threadsHandle,
  xHandle,
} from '../../src/shared/shared.ts';

const readers = {
  facebookName,
  instagramHandle,
  linkedinName,
  redditAccount,
  subredditName,
  threadsHandle,
  xHandle,
};

test.each<[keyof typeof readers, string, string]>([
  ['xHandle', ' @@Ada_L ', 'Ada_L'],
  ['xHandle', 'https://x.com/ada?s=20', 'ada'],
  ['xHandle', 'mobile.twitter.com/ada/status/12', 'ada'],
  ['xHandle', 'https://x.com/i/status/12', ''],
  ['xHandle', 'https://example.com/ada', ''],
  ['xHandle', 'Ada Lind', ''],
  ['xHandle', 'search', 'search'],
  ['threadsHandle', 'https://www.threads.com/@ada.l/post/x', 'ada.l'],
  ['threadsHandle', 'threads.net/@ada', 'ada'],
  ['instagramHandle', 'https://www.instagram.com/@Ada.L/?hl=en', 'ada.l'],
  ['instagramHandle', 'instagram.com/p/Cxyz/', ''],
  ['instagramHandle', 'https://instagram.com/explore/tags/tea/', ''],
  ['instagramHandle', 'https://www.instagram.com/ada/reel/Cxyz/', 'ada'],
  ['instagramHandle', 'https://www.instagram.com/stories/ada/12/', 'ada'],
  ['linkedinName', 'https://www.linkedin.com/in/Ada-Lind/?x=1', 'ada-lind'],
  ['linkedinName', ' Ada Lind ', 'Ada Lind'],
  ['linkedinName', '@@ada/', 'ada'],
  ['facebookName', 'Ada / Bakery', 'Ada / Bakery'],
  ['facebookName', 'https://www.facebook.com/adas.bakery/', 'adas.bakery'],
  ['redditAccount', 'https://www.reddit.com/user/ada/comments', 'ada'],
  ['redditAccount', 'U/ada', 'ada'],
  ['redditAccount', 'https://www.reddit.com/r/SaaS/', ''],
  ['subredditName', 'https://www.reddit.com/r/SaaS/', 'SaaS'],
  ['subredditName', 'old.reddit.com/r/SaaS/comments/1/x', 'SaaS'],
  ['subredditName', ' /r/SaaS/ ', 'SaaS'],
  ['subredditName', 'SaaS', 'SaaS'],
])('%s: %s is %j', (reader, typed, name) => expect(readers[reader](typed)).toBe(name));

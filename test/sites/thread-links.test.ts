/*
 * Checks how pasted Reddit links are reduced to one address or rejected with a reason, and how
 * share links are followed to a post. The lookup of redirects is passed in as a function, so no
 * network is needed.
 */
import { expect, test } from 'vitest';
import { reddit } from '../../src/sites/sites.ts';

const SITE = 'https://www.reddit.com';

test.each([
  [
    '<https://www.reddit.com/r/SaaS/comments/1abc/first_customers/?utm=1#top>',
    '/r/SaaS/comments/1abc/first_customers',
  ],
  ['//old.reddit.com/r/SaaS/comments/1abc/', '/r/SaaS/comments/1abc'],
  ['reddit.com/comments/1abc/first_customers', '/comments/1abc'],
  ['https://redd.it/1abc', '/comments/1abc'],
  ['"https://www.reddit.com/r/SaaS/s/XyZ?x=1"', '/r/SaaS/s/XyZ'],
  ['', 'empty'],
  ['http://[', 'not a URL'],
  ['https://reddit.com.example/r/a/comments/1', 'not a Reddit link'],
  ['https://www.reddit.com/r/SaaS/', 'not a Reddit post link'],
  ['https://redd.it/', 'not a Reddit post link'],
])('the link %s is read as %s', (pasted, meaning) => {
  const link = reddit.parseThreadLink(pasted);
  // For accepted links `meaning` is a path below `SITE`, for others the error text.
  expect(link.ok ? link.url : link.error).toBe(link.ok ? `${SITE}${meaning}` : meaning);
  const isPost = link.ok && link.kind === 'post';
  // A share link parses well but is not a post yet, so it has no canonical address.
  expect(reddit.canonicalThreadUrl(pasted)).toBe(isPost ? link.url : undefined);
});

test('a share link is followed to its post, but only a few steps', async () => {
  const asked: string[] = [];
  const leadsTo = (...places: (string | undefined)[]) => {
    asked.length = 0;
    return reddit.resolveShareUrl(`${SITE}/r/SaaS/s/1`, 3, async (url) => {
      asked.push(url);
      // The last place repeats once the list runs out, so a single share link leads to itself
      // until the limit of 3 lookups ends the search.
      return places[Math.min(asked.length, places.length) - 1];
    });
  };
  expect(await leadsTo('/r/SaaS/s/2', '/r/SaaS/comments/1abc/x/?share=1')).toBe(
    `${SITE}/r/SaaS/comments/1abc/x`,
  );
  expect(await leadsTo('/r/SaaS/s/2')).toBeUndefined();
  expect(asked).toHaveLength(3);
  expect(await leadsTo('https://www.reddit.com/login/')).toBeUndefined();
  expect(await leadsTo(undefined)).toBeUndefined();
});

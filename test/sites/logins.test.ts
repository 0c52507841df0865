/*
 * Checks isLoginAddress against the loggedOutPaths of six platforms. Only the address and that
 * list of paths go in, so the rows need no page.
 */
import { expect, test } from 'vitest';
import { isLoginAddress, type LoginPlatform } from '../../src/browser/browser.ts';
import { platformLogins } from '../../src/sites/sites.ts';

// The false rows carry words such as login, challenge or checkpoint in a user name, a tag, a group
// or a company, so a search for the bare word fails here. For twitter, /i/flow/login counts, but
// /loginov/status/123 does not, although its path begins with the same letters.
test.each<[LoginPlatform, string, boolean]>([
  ['twitter', 'https://x.com/i/flow/login?redirect_after_login=%2Fhome', true],
  ['twitter', 'https://x.com/account/login_challenge?platform=web', true],
  ['twitter', 'https://x.com/loginov/status/123', false],
  ['instagram', 'https://www.instagram.com/accounts/login/', true],
  ['instagram', 'https://www.instagram.com/challenge/', true],
  ['instagram', 'https://www.instagram.com/explore/tags/challenge/', false],
  ['instagram', 'https://www.instagram.com/explore/tags/challengeaccepted/', false],
  ['facebook', 'https://www.facebook.com/login.php?next=x', true],
  ['facebook', 'https://www.facebook.com/groups/login/', false],
  ['facebook', 'https://www.facebook.com/recoverymatters/posts/12', false],
  ['linkedin', 'https://www.linkedin.com/uas/login', true],
  ['linkedin', 'https://www.linkedin.com/checkpoint/challenge/AgH', true],
  ['linkedin', 'https://www.linkedin.com/company/checkpoint/about/', false],
  ['linkedin', 'https://www.linkedin.com/in/loginov-ivan', false],
  ['threads', 'https://www.threads.com/login', true],
  ['reddit', 'https://www.reddit.com/login/?dest=x', true],
])('on %s, %s is a login page: %s', (platform, address, is) =>
  expect(isLoginAddress(address, platformLogins[platform].loggedOutPaths)).toBe(is),
);

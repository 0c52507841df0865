/*
 * Clicks through the sign-in page while the calls it makes get answers prepared by the test. The
 * pages are launched once for the file, but `signIn` is opened anew before a test and closed after
 * it, so call counts start from zero. Results of a sign-in reach the page in two ways: as the
 * answer to `googleSignIn`, or later as an `auth-error` message. The tests of onboarding and
 * warnings also open a page of their own.
 */
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest';
import { launchPages, type OpenPage } from './harness.ts';

const pages = await launchPages();
afterAll(() => pages.close());

let signIn: OpenPage;
beforeEach(async () => {
  signIn = await pages.open('signin', { answers: { googleSignIn: { ok: true } } });
});
afterEach(() => signIn.close());

const BUTTON = '#btn-google-signin';
/**
 * A disabled button is the sign that the page waits. `$eval` reads it once and does not retry.
 */
const isWaiting = () => signIn.page.$eval(BUTTON, (button) => (button as HTMLButtonElement).disabled);

test('waits for the browser, opens it only once, and starts again after each failure', async () => {
  // The second round shows that a failure leaves the page usable: the old error is gone while it
  // waits again. A code without a text of its own, like the second, gets the general one.
  for (const [error, text] of [
    ['oauth_failed', 'Google sign-in failed. Please try again.'],
    ['invalid token', 'Sign-in error. Please try again.'],
  ]) {
    await signIn.click(BUTTON);
    await signIn.click(BUTTON);
    expect(await isWaiting()).toBe(true);
    await signIn.reads('#waiting-msg p', 'Waiting for Google sign-in in your browser…');
    await signIn.reads('#error-msg', '');
    await signIn.send('auth-error', error);
    await signIn.reads('#error-msg', text);
    expect(await isWaiting()).toBe(false);
  }
  // Four clicks, two calls: the second click of a round meets a disabled button.
  expect(signIn.count('googleSignIn')).toBe(2);
});

test('a sign-in that cannot start is shown as an error', async () => {
  // A function, so that the rejected promise comes into being when it is called and not before
  // anyone handles it.
  const broken = () => Promise.reject(new Error('no port'));
  for (const answer of [{ ok: false as const, error: 'no browser' }, broken]) {
    signIn.answers.googleSignIn = answer;
    await signIn.click(BUTTON);
    await signIn.reads('#error-msg', 'Sign-in error. Please try again.');
    expect(await isWaiting()).toBe(false);
  }
  // `reason` selects a text that tells the user more, whereas the `error` above is not shown.
  signIn.answers.googleSignIn = { ok: false, reason: 'no_browser' };
  await signIn.click(BUTTON);
  await signIn.reads('#error-msg', /^Your browser could not be opened\./);
});

test('a user who closed the browser can cancel and start again', async () => {
  await signIn.click(BUTTON);
  await signIn.click('#btn-cancel-signin');
  expect(await isWaiting()).toBe(false);
  // Cancelling is not a failure, so no error may appear.
  await signIn.reads('#error-msg', '');
  await signIn.click(BUTTON);
  await signIn.called('googleSignIn', 2);
});

test('the onboarding page has a link back to the agents', async () => {
  const onboarding = await pages.open('onboarding');
  await onboarding.click('.button');
  await onboarding.called('openDashboard');
  await onboarding.close();
});

test("warnings about the user's data are shown above the page until they are dismissed", async () => {
  const warnings = [
    { id: 1, text: 'This computer has no keychain.' },
    { id: 2, text: '<b>config.json</b> cannot be read.' },
  ];
  const page = await pages.open('signin', { answers: { getWarnings: warnings } });
  await page.reads('.warnings .banner:nth-child(2) p', warnings[1].text);
  await page.click('.warnings .banner:first-child button');
  expect(await page.called('dismissWarning')).toEqual([1]);
  // The list sent replaces the one shown. The tags must be readable as text, which proves that a
  // warning is not rendered as HTML.
  await page.send('warnings', warnings.slice(1));
  await page.reads('.warnings', /^\s*<b>config.json<\/b> cannot be read\.\s*$/);
  await page.close();
});

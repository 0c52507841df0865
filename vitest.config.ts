import { existsSync } from 'node:fs';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** These take minutes each. Begun late, they would keep one worker busy while all others have nothing to do. */
const LONGEST = [
  '/test/agents/cards.',
  '/test/app/one-book/',
  '/test/app/',
  '/test/agents/',
  '/test/sites/',
  '/test/pages/',
];

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const place = ({ moduleId }: TestSpecification) => {
      const found = LONGEST.findIndex((part) => moduleId.includes(part));
      return found < 0 ? LONGEST.length : found;
    };
    return (await super.sort(files)).sort((one, other) => place(one) - place(other));
  }
}

/** `npm test` installs these servers and desktop programs on Debian. Elsewhere their tests are passed over. */
const NEEDS_DEBIAN = [
  'test/app/{ai-settings,campaigns,email,integrations,start}.test.ts',
  'test/browser/other-browsers.test.ts',
  'test/email/accounts/accounts.test.ts',
  'test/email/campaigns/{requests,three-weeks}.test.ts',
  'test/email/inbox/{imap,inbox,requests}.test.ts',
  'test/email/integrations/postgres.test.ts',
  'test/email/review/review.test.ts',
  'test/email/sending/*.test.ts',
  'test/management/emails.test.ts',
  'test/platform/{desktop,own-window,secret-box,system}.test.ts',
];
const isDebian = existsSync('/etc/debian_version');
if (!isDebian) {
  console.log(`These need servers and programs of Debian, and are passed over:\n${NEEDS_DEBIAN.join('\n')}`);
}

export default defineConfig({
  test: {
    include: ['test/**/*.test.ts'],
    exclude: isDebian ? [] : NEEDS_DEBIAN,
    // Each test of a page or of the application keeps several processes busy by itself. With more, runs are a
    // quarter faster, but on a slow machine the application begins to run into its own time limits.
    maxWorkers: '75%',
    setupFiles: ['test/timeouts.ts'],
    sequence: { sequencer: LongestFirst },
    testTimeout: 900_000,
    hookTimeout: 900_000,
    // A busy machine takes its time; a condition that comes true ends the wait at once.
    expect: { poll: { timeout: 240_000 } },
    unstubGlobals: true,
    restoreMocks: true,
  },
});

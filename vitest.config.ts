import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** What starts the whole application takes longest: begun late, it would keep one worker busy and all others waiting. */
class ApplicationFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const sorted = await super.sort(files);
    const isLong = ({ moduleId }: TestSpecification) => moduleId.includes('/test/app/');
    return [...sorted.filter(isLong), ...sorted.filter((file) => !isLong(file))];
  }
}

export default defineConfig({
  test: {
    include: ['test/**/*.test.ts'],
    // Each test of a page or of the application keeps several processes busy by itself.
    maxWorkers: '75%',
    setupFiles: ['test/patience.ts'],
    sequence: { sequencer: ApplicationFirst },
    testTimeout: 300_000,
    hookTimeout: 300_000,
    // A busy machine takes its time; a condition that comes true ends the wait at once.
    expect: { poll: { timeout: 60_000 } },
    unstubGlobals: true,
    restoreMocks: true,
  },
});

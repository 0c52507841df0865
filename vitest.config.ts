import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['test/**/*.test.ts'],
    // Each test of a page or of the application keeps several processes busy by itself.
    maxWorkers: '50%',
    testTimeout: 300_000,
    hookTimeout: 300_000,
    // A busy machine takes its time; a condition that comes true ends the wait at once.
    expect: { poll: { timeout: 60_000 } },
    unstubGlobals: true,
    restoreMocks: true,
  },
});

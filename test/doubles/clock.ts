// Simulates a computer that sleeps: `node --import ./test/doubles/clock.ts src/shell/main.ts`. When the
// process gets the signal SIGUSR2, two hours of sleep have passed.

const SLEEP_MS = 2 * 3_600_000;
const Clock = Date;
let slept = 0;

globalThis.Date = class extends Clock {
  constructor(...parts: []) {
    super(...((parts.length > 0 ? parts : [Clock.now() + slept]) as []));
  }
  static override now() {
    return Clock.now() + slept;
  }
} as DateConstructor;
process.on('SIGUSR2', () => {
  slept += SLEEP_MS;
});

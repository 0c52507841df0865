// Runs the benchmarks of this folder one after the other. Each compares Tarvo with the simplest way to do the
// same thing, in the same run, so that the ratio is comparable between machines.

import { readdirSync } from 'node:fs';

export interface Measurement {
  name: string;
  /** Our time divided by that of the simplest way (or the other way round where more is better). */
  ratio: number;
  /** The ratio should stay below this. Absent when the number is only informative. */
  goal?: number;
  /** The ratio should stay above the goal instead. */
  atLeast?: boolean;
  detail?: string;
}

const wanted = process.argv.slice(2);
const names = readdirSync(import.meta.dirname)
  .filter((file) => file.endsWith('.ts') && file !== 'bench.ts')
  .map((file) => file.slice(0, -3))
  .filter((name) => wanted.length === 0 || wanted.includes(name));

for (const name of names) {
  const { bench } = (await import(`./${name}.ts`)) as { bench: () => Promise<Measurement[]> };
  for (const { name: what, ratio, goal, atLeast, detail } of await bench()) {
    const missed = goal !== undefined && (atLeast ? ratio < goal : ratio > goal);
    const limit = goal === undefined ? '' : `(goal: ${atLeast ? 'above' : 'below'} ${goal})`;
    console.log(
      `${missed ? '!' : ' '} ${name.padEnd(10)} ${what.padEnd(58)} ${ratio.toFixed(2).padStart(7)} ${limit} ${detail ?? ''}`,
    );
  }
}
process.exit(0);

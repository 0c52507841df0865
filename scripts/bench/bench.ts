// Runs the benchmarks of this folder one after the other. Each measures Tarvo beside the barest way
// to do the same thing, in one run, so that its ratio means the same on every machine.

import { readdirSync } from 'node:fs';

export interface Measurement {
  name: string;
  /** Ours divided by the bare way (or the other way round where more is better). */
  ratio: number;
  /** What the ratio should stay below; absent when the number is only worth knowing. */
  goal?: number;
  /** The goal is a lower limit instead. */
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

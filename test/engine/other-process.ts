// Started by the tests as a separate process. Its agents are due at once, and work until it is killed.

import { plainEngine } from '../doubles/engine.ts';

const { engine, store } = plainEngine(process.argv[2], ({ agentId }) => {
  process.stdout.write(`${agentId}\n`);
  return new Promise(() => {});
});
Math.random = () => 0;
engine.startSchedulersAfterInit();
const [{ nextRunAt }] = store.loadAgents();
Date.now = () => nextRunAt ?? 0;
for (const job of engine.jobs) job.run();
setInterval(() => {}, 60_000); // until the kill

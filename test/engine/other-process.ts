// Started by the tests as a process of its own: its agents come due at once, and work until it is killed.

import { plainEngine } from '../doubles/engine.ts';

const { engine, store } = plainEngine(process.argv[2], ({ agentId }) => {
  process.stdout.write(`${agentId}\n`);
  return new Promise(() => {});
});
Math.random = () => 0;
store.saveAgents(store.loadAgents().map((agent) => ({ ...agent, nextRunAt: Date.now() + 100 })));
engine.startSchedulersAfterInit();
setInterval(() => {
  for (const job of engine.jobs) job.run();
}, 20);

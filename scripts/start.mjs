// `npm start`: sets up what is missing, then starts the application.

import { setUp } from './setup.mjs';

setUp();
const { buildMain } = await import('./main.mjs');
const { runProgram } = await import('./program.mjs');
await runProgram(await buildMain(), wishes(process.env), throughProxy(process.env));

/**
 * The switches after `npm start --`. Without these two dashes, which PowerShell removes, npm takes a switch for
 * its own, and agents would work although the user wants them to keep still.
 */
function wishes({ npm_config_pause_automation }) {
  return [...process.argv.slice(2), ...(npm_config_pause_automation ? ['--pause-automation'] : [])];
}

/** Makes Node use the proxy that the environment names, but not for what runs on this computer. */
function throughProxy({ no_proxy, NO_PROXY = no_proxy }) {
  const direct = [NO_PROXY, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(',');
  return { NODE_USE_ENV_PROXY: '1', NO_PROXY: direct, no_proxy: direct };
}

/*
 * Launches one build several times on the same user data, to check who has to sign in. A second
 * launch exits while the first runs; one without the keychain's environment asks for a sign-in;
 * one with it goes straight to the main page, until a logout.
 */
import { expect, onTestFinished, test } from 'vitest';
import { buildMain } from '../../scripts/main.mjs';
import { startKeyring } from '../doubles/keyring.ts';
import { launch, startApplication, temporaryUserData } from './application.ts';

test('with a keychain, a person signs in only once, until they sign out', async () => {
  const keyring = await startKeyring();
  onTestFinished(() => keyring.close());
  const userDataDir = temporaryUserData();
  const main = await buildMain();
  const first = await startApplication({ main, userDataDir, env: keyring.env });
  await first.signIn();
  expect(await first.ask('getAgents')).toEqual([]);

  const beside = await launch({ main, userDataDir });
  expect(await beside.exited).toEqual([0, null]);
  expect(beside.output()).toBe('Tarvo AI is already running.\n');
  await first.kill();

  const without = await startApplication({ main, userDataDir });
  await without.shows('signin');
  await without.page.locator('.warnings ::-p-text(no keychain)').wait();
  await without.end();

  // Exit code 7 makes an uncaught exception visible even if the program would handle it itself:
  // with both output pipes destroyed, a failed write must not raise one, and the last line expects
  // code 0.
  const noFaults = encodeURIComponent("process.on('uncaughtExceptionMonitor', () => process.exit(7))");
  const env = { ...keyring.env, NODE_OPTIONS: `--import=data:text/javascript,${noFaults}` };
  const last = await startApplication({ main, userDataDir, env });
  // Like when the terminal is closed from which the program was started.
  for (const output of [last.program.stdout, last.program.stderr]) output.destroy();
  await last.shows('main');
  last.tell('openOnboarding');
  await last.shows('onboarding');
  last.tell('logout');
  await last.shows('signin');
  await last.page.close();
  expect(await last.exited).toEqual([0, null]);
}, 300_000);

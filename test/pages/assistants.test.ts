/*
 * Follows the dialog for connecting an assistant through one long test, from a server that is off
 * to one that listens and is switched off again. The variables port and isStuck play the server:
 * the prepared answers read and change them, so the steps depend on their order.
 */
import { afterAll, expect, test } from 'vitest';
import { initial } from './agents.ts';
import { launchPages } from './harness.ts';

const pages = await launchPages();
afterAll(() => pages.close());

const commands = { claude: 'claude mcp add tarvo -- connector', codex: 'codex mcp add tarvo -- connector' };

test('an assistant is connected, and the page shows the state of the server', async () => {
  // Also serves as the state: 0 is off, 1 is enabled but not listening yet, and a higher number is
  // listening on that port.
  let port = 0;
  let isStuck = true;
  const main = await pages.open('main', {
    answers: {
      getMcpConnectInfo: () => ({ ok: true, enabled: port > 0, listening: port > 1, port, commands }),
      setMcpEnabled(enabled) {
        if (!isStuck) port = enabled ? 1 : 0;
        return { ok: false };
      },
    },
  });
  // Copied text lands in the page title, where it can be compared.
  await main.page.evaluate(() => {
    Object.defineProperty(navigator, 'clipboard', {
      value: {
        async writeText(text: string) {
          document.title = text;
        },
      },
    });
  });
  await main.send('init', initial([]));
  await main.click('#btn-profile');
  await main.click('.menu [role=menuitem]::-p-text(Connect Claude)');
  await main.reads('#mcp-state', 'Off');
  expect(await main.has('.connecting')).toBe(false);

  // If the server could not be switched on, the switch stays off.
  await main.click('#mcp-modal input');
  await main.page.waitForSelector('#mcp-modal input:not(:checked)');
  isStuck = false;
  await main.click('#mcp-modal input');
  await main.reads('#mcp-state', 'Starting…');
  await main.click('.command:nth-of-type(2) button');
  await main.reads('.command:nth-of-type(2) button', 'Copied');
  expect(await main.page.title()).toBe(commands.codex);
  await main.reads('.command:nth-of-type(2) button', 'Copy');

  // Changed from outside, so the dialog is closed and opened again before the new state is
  // checked.
  port = 41_234;
  await main.click('#mcp-modal .modal-close-btn');
  await main.click('#btn-profile');
  await main.click('.menu [role=menuitem]::-p-text(Connect Claude)');
  await main.reads('#mcp-state', 'Listening on 127.0.0.1:41234');
  await main.click('#mcp-modal input');
  await main.reads('#mcp-state', 'Off');
  expect(await main.called('setMcpEnabled')).toEqual([true, true, false]);
  await main.close();
});

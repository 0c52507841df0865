// The agents' browser compared with a plain Chromium: how smooth a shown page is, how fast a click arrives,
// what a hidden page costs, and what it all costs while nothing is shown.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Browser, Page } from 'puppeteer-core';
import { type AppWindow, createBackgroundBrowser, createViewScreen } from '../../src/platform/platform.ts';
import { launchTestBrowser } from '../../test/doubles/chromium.ts';
import { freePort } from '../../test/doubles/port.ts';
import type { Measurement } from './bench.ts';

const AREA = { x: 0, y: 0, width: 1200, height: 800, vw: 1500, vh: 1000 };
const ANIMATED = `<p id="n" style="font:100px monospace"></p><script>
  let n = 0;
  (function next() { document.querySelector('#n').textContent = ++n; requestAnimationFrame(next); })();
  onmousedown = () => document.body.style.background = 'black';
</script>`;

export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  const browser = createBackgroundBrowser({ profileDir: folder, port: await freePort() });
  const bare = await launchTestBrowser();
  try {
    const view = await browser.openView({ popups: 'refuse' });
    const [windowPage] = await bare.pages();
    const screen = await createViewScreen({ page: windowPage } as AppWindow, {});
    const drawn = await countDrawn(windowPage);

    await view.page.setContent(ANIMATED);
    await screen.show(view, AREA);
    await pause(1000);
    const load = async () => (await processorTime(bare)) + (await processorTime(view.page.browser()));
    const [looking] = await duringSeconds(4, load);
    let using = true;
    const hand = (async () => {
      for (let x = 300; using; x++) await windowPage.mouse.move(x % 900, 300).then(() => pause(100));
    })();
    const [shown, painted, used] = await duringSeconds(
      4,
      drawn,
      () => view.page.evaluate('n') as Promise<number>,
      load,
    );
    using = false;
    await hand;

    await view.page.setContent(ANIMATED.replace(/requestAnimationFrame\(next\)/, ''));
    await pause(1000);
    const clicks = await median(7, async () => {
      const before = await drawn();
      const start = performance.now();
      await windowPage.mouse.click(300, 300);
      while ((await drawn()) === before) await pause(1);
      const took = performance.now() - start;
      await view.page.evaluate('document.body.style.background = ""');
      await pause(200);
      return took;
    });
    await screen.hide();

    const hidden = await median(9, () =>
      took(async () => (await browser.openView({ popups: 'refuse' })).close()),
    );
    const target = await median(9, () => took(() => openBareTarget(view.page.browser())));

    const [idle] = await duringSeconds(5, () => processorTime(view.page.browser()));
    const [bareIdle] = await duringSeconds(5, () => processorTime(bare));
    return [
      {
        name: 'pictures of a page in use for each of its own',
        ratio: shown / painted,
        goal: 0.6,
        atLeast: true,
        detail: `${shown.toFixed(0)} a second`,
      },
      {
        name: 'load of a moving page that is only looked at, beside in use',
        ratio: looking / used,
        goal: 0.6,
        detail: `${looking.toFixed(1)} and ${used.toFixed(1)} cores`,
      },
      { name: 'milliseconds from a click to its visible effect', ratio: clicks },
      {
        name: 'hidden page, opened and closed, beside a bare one',
        ratio: hidden / target,
        goal: 1.5,
        detail: `${hidden.toFixed(0)} ms`,
      },
      {
        name: 'processor load while nothing is shown, in % of a core',
        ratio: idle * 100,
        detail: `a bare browser: ${(bareIdle * 100).toFixed(1)}`,
      },
    ];
  } finally {
    await bare.close();
    await browser.end();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/**
 * Counts the frames that reach the window's page. They are drawn in an isolated world, so they are counted
 * there.
 */
async function countDrawn(page: Page): Promise<() => Promise<number>> {
  const session = await page.createCDPSession();
  const found = new Promise<number>((resolve) => {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === 'tarvoView') resolve(context.id);
    });
  });
  await session.send('Runtime.enable');
  const contextId = await found;
  const run = async (expression: string) =>
    (await session.send('Runtime.evaluate', { contextId, expression })).result.value;
  await run(`var drawn = 0;
    const { drawImage } = CanvasRenderingContext2D.prototype;
    CanvasRenderingContext2D.prototype.drawImage = function (...args) {
      drawn++;
      return drawImage.apply(this, args);
    };`);
  return () => run('drawn');
}

async function openBareTarget(browser: Browser): Promise<void> {
  const session = await browser.target().createCDPSession();
  const url = `data:,${performance.now()}`;
  const found = browser.waitForTarget((target) => target.type() === 'page' && target.url() === url);
  const { targetId } = await session.send('Target.createTarget', { url, background: true });
  const page = await (await found).page();
  const closed = new Promise((resolve) => page?.once('close', resolve));
  await session.send('Target.closeTarget', { targetId });
  await closed;
}

async function processorTime(browser: Browser): Promise<number> {
  const session = await browser.target().createCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  return processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0);
}

/** How much each counter grows per second. */
async function duringSeconds(seconds: number, ...counters: (() => Promise<number>)[]): Promise<number[]> {
  const before = await Promise.all(counters.map((count) => count()));
  await pause(seconds * 1000);
  const after = await Promise.all(counters.map((count) => count()));
  return after.map((value, index) => (value - before[index]) / seconds);
}

async function took(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

async function median(times: number, measure: () => Promise<number>): Promise<number> {
  const values: number[] = [];
  for (let time = 0; time < times; time++) values.push(await measure());
  return values.sort((a, b) => a - b)[times >> 1];
}

// Opens the stand-in in a browser window, for looking at it: `node test/doubles/reddit/start.ts`.

import { splitWords } from '../../../src/platform/browser/words.ts';
import { launchTestBrowser } from '../chromium.ts';
import { serveSites } from '../sites.ts';
import { createReddit } from './reddit.ts';

const reddit = createReddit();
const sites = await serveSites({ 'reddit.com': reddit.site });
const browser = await launchTestBrowser({
  args: splitWords(sites.browserArgs),
  headless: !process.env.DISPLAY && process.platform === 'linux',
  defaultViewport: null,
});
await browser.setCookie(reddit.session(process.argv[2] ?? 'ada_writes'));
const [page] = await browser.pages();
await page.goto('https://www.reddit.com/');
console.log('The window shows the stand-in until it is closed.');
await new Promise((resolve) => browser.once('disconnected', resolve));
await sites.close();

// The agents' page for one item of the run queue. Work that was given up goes on in the background, and may
// ask for its page only when that already belongs to the next item.

import type { Page } from 'puppeteer-core';
import type { AgentBrowser } from '../browser/browser.ts';

export type SharedPage = Pick<AgentBrowser, 'getAgentPage' | 'getPaintingAgentPage'>;

/** The same functions, which fail as soon as the turn is over. */
export function pageWhile(isOurTurn: () => boolean, browser: SharedPage): SharedPage {
  async function only(open: () => Promise<Page>): Promise<Page> {
    const page = isOurTurn() ? await open() : undefined;
    if (!page || !isOurTurn()) throw new Error('The browser went on with other work.');
    return page;
  }
  return {
    getAgentPage: () => only(() => browser.getAgentPage()),
    getPaintingAgentPage: (options) => only(() => browser.getPaintingAgentPage(options)),
  };
}

// The agents' page for one item of the run queue. Work that ran into its time limit continues in the
// background, and must not get the page that now belongs to the next item.

import type { Page } from 'puppeteer-core';
import type { AgentBrowser } from '../browser/browser.ts';

export type SharedPage = Pick<AgentBrowser, 'getAgentPage' | 'getPaintingAgentPage'>;

/** Wraps the browser's functions so that they fail as soon as the turn is over. */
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

// Pages of a company's site, read without a browser.

import { statusOf } from '../../../generation/generation.ts';
import type { ResearchContext } from '../candidate.ts';

export const PAGES_DAYS = 14;

export interface CompanySite {
  /** Empty when the page does not load. */
  read(path: string): Promise<string>;
  /** The front page did not load, or the site was too slow for further pages. */
  isOut(): boolean;
  /** Every requested page gave an answer, if only "not found". */
  isWhole(): boolean;
}

/** Pages that refuse us as a robot, which happens easily. They say nothing about the business. */
const WITHHELD = new RegExp(
  `<title\\b[^<>]{0,200}>\\W{0,50}(?:${statusOf('401|403|429|50\\d')}|forbidden\\W{0,50}<|[^<]{0,200}\\b(?:${[
    'access denied',
    'access to this site has been limited',
    'account suspended',
    'attention required',
    'bad gateway',
    'bot verification',
    'checking your browser',
    'just a moment',
    'one moment, please',
    'request could not be satisfied',
    'robot challenge',
    'security checkpoint',
    '(?:service|temporarily) unavailable',
  ].join('|')})\\b)`,
  'iu',
);

/** How long one site may take, so that the run gets on with others. */
const TIMEOUT_MS = 45_000;

export function openSite(
  domain: string,
  { httpsGetText }: Pick<ResearchContext, 'httpsGetText'>,
): CompanySite {
  // Many small sites have a certificate only for the name with "www.", or only for the one without.
  let hosts = [domain, `www.${domain}`];
  let isOut = false;
  let isWhole = true;
  const startedAt = performance.now();
  return {
    isOut: () => isOut,
    isWhole: () => isWhole && !isOut,
    async read(path) {
      isOut ||= performance.now() - startedAt > TIMEOUT_MS;
      if (isOut) return '';
      for (const host of hosts) {
        try {
          const page = await httpsGetText(`https://${host}${path}`);
          if (WITHHELD.test(page)) continue;
          hosts = [host];
          return page;
        } catch {}
      }
      isWhole = false;
      // The front page failed, so further pages would cost as long a wait each.
      isOut = hosts.length > 1;
      return '';
    },
  };
}

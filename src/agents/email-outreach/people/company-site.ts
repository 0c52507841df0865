// Pages of a company's site, read without a browser.

import type { ResearchContext } from '../candidate.ts';
import { statusOf } from '../page-words.ts';

export const PAGES_DAYS = 14;

export interface CompanySite {
  /** Empty for a page that does not come. */
  read(path: string): Promise<string>;
  /** The first page did not come, or the site was too slow for the others. */
  isOut(): boolean;
  /** Every page came that was asked for, if only to say that there is none. */
  isWhole(): boolean;
}

/** Pages that refuse us as a robot, which happens soon. They say nothing about the business. */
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

/** A run has more to do than to wait for one site. */
const PATIENCE_MS = 45_000;

export function openSite(
  domain: string,
  { httpsGetText }: Pick<ResearchContext, 'httpsGetText'>,
): CompanySite {
  // Many small sites have a certificate for only one of the two names.
  let hosts = [domain, `www.${domain}`];
  let isOut = false;
  let isWhole = true;
  const startedAt = performance.now();
  return {
    isOut: () => isOut,
    isWhole: () => isWhole && !isOut,
    async read(path) {
      isOut ||= performance.now() - startedAt > PATIENCE_MS;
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
      // Further pages would cost as long a wait each.
      isOut = hosts.length > 1;
      return '';
    },
  };
}

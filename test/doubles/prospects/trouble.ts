// What can go wrong with a service.

import type { Site, SiteAnswer } from '../sites.ts';

/** It is down, refuses because of too many requests, or never answers. */
export type Trouble = 'down' | 'limited' | 'silent';

export const withTrouble =
  (trouble: () => Trouble | undefined, limited: SiteAnswer, site: Site): Site =>
  (request) => {
    switch (trouble()) {
      case 'down':
        return { status: 503, body: '<html><center><h1>503 Service Temporarily Unavailable</h1></center>' };
      case 'limited':
        return limited;
      case 'silent':
        return new Promise(() => {});
      default:
        return site(request);
    }
  };

export const json = (body: unknown, status = 200): SiteAnswer => ({
  status,
  headers: { 'content-type': 'application/json; charset=utf-8' },
  body: JSON.stringify(body),
});

// Everything that the e-mail agent uses to find people: the sources, the companies' own sites, the web
// search, LinkedIn's public pages, and the services that sell addresses. For each, a test can choose what
// goes wrong.

import { createLinkedIn } from '../linkedin/linkedin.ts';
import { duckDuckGoSite, type Result } from '../search.ts';
import type { Site } from '../sites.ts';
import { COMPANIES, type Company, MAKERS } from './companies.ts';
import { createFinders } from './finders.ts';
import { createGoogle } from './google.ts';
import { createGithubSearch, createHackerNews, createProductHunt } from './makers.ts';
import { type Trouble, withTrouble } from './trouble.ts';

export function createProspects() {
  const linkedin = createLinkedIn();
  const google = createGoogle(COMPANIES);
  const productHunt = createProductHunt([]);
  const hackerNews = createHackerNews([]);
  const github = createGithubSearch([], {});
  const finders = createFinders();
  const troubles: Record<string, Trouble | undefined> = {};
  const search: { find(query: string): Result[] | 'challenge' } = { find: () => [] };
  return {
    linkedin,
    google,
    productHunt,
    hackerNews,
    github,
    finders,
    /** The results of DuckDuckGo. */
    search,
    /** Problems of companies' sites, by domain. */
    troubles,
    /** For `serveSites`. */
    sites: {
      'google.com': google.site,
      'producthunt.com': productHunt.site,
      'hn.algolia.com': hackerNews.site,
      'api.github.com': github.site,
      'html.duckduckgo.com': duckDuckGoSite((query) => search.find(query)),
      'hunter.io': finders.hunter,
      'apollo.io': finders.apollo,
      ...Object.fromEntries(
        [...COMPANIES, ...MAKERS].flatMap((company) =>
          company.domain
            ? [[company.domain, companySite(company, () => troubles[company.domain ?? ''])]]
            : [],
        ),
      ),
    } as Record<string, Site>,
  };
}

const companySite = ({ pages = {} }: Company, trouble: () => Trouble | undefined): Site =>
  withTrouble(trouble, { status: 429, body: 'Slow down' }, ({ url }) => {
    const page = pages[url.pathname];
    return (
      page ?? {
        status: 404,
        body: '<title>404</title><p>Nothing here. Write to postmaster@hoster.example.</p>',
      }
    );
  });

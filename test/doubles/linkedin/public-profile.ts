// What LinkedIn shows to visitors who are not logged in, mainly to search engines: the page's head contains
// more than its body. Often there is only a login page.

import { html } from '../reddit/markup.ts';
import type { SiteAnswer } from '../sites.ts';
import type { Person } from './people.ts';

export const publicProfile = ({ name, headline, company, about, slug }: Person): string => {
  const data = {
    '@context': 'http://schema.org',
    '@graph': [
      { '@type': 'WebPage', url: `https://www.linkedin.com/in/${slug}` },
      {
        '@type': ['Person'],
        name,
        jobTitle: [headline],
        worksFor: [{ '@type': 'Organization', name: company }],
      },
    ],
  };
  const description = `${about || headline} · Experience: ${company} · 500+ connections on LinkedIn.`;
  return `<!doctype html>${html`<html lang="en"><head><title>${name}</title>
    <meta name="pageKey" content="public_profile_v3_mobile"><meta content="${name} - ${headline} | LinkedIn" property="og:title">
    <meta property="og:description" content="${description}"><meta property="og:type" content="profile">`}
    <script type="application/ld+json">${JSON.stringify(data).replaceAll('<', '\\u003c')}</script></head>
    <body>${html`<h1>${name}</h1><h2>${headline}</h2><section>${about}</section>`}</body></html>`;
};

export const WALL: SiteAnswer = {
  status: 999,
  body: `<html><head><script>window.onload = function () { window.location.href = "https://www.linkedin.com/authwall?trk=" + trk }</script>${' '.repeat(600)}</head></html>`,
};

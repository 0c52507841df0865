// A stand-in for Google, to be used with a browser: Maps, whose list grows while scrolling, and the news.
// Users who search too fast, or come from Europe for the first time, are redirected. The buttons are in Spanish,
// like those of everybody whose browser is.

import { html } from '../reddit/markup.ts';
import { newsPage, type Result } from '../search.ts';
import type { Site } from '../sites.ts';
import type { Company } from './companies.ts';

export interface GoogleDouble {
  site: Site;
  companies: Company[];
  news: Result[];
  /** What happens to users who search there. */
  trouble: Partial<Record<'map' | 'news', 'captcha' | 'limited' | 'consent'>>;
}

export function createGoogle(companies: Company[]): GoogleDouble {
  const google: GoogleDouble = {
    companies,
    news: [],
    trouble: {},
    site({ url }) {
      if (url.hostname.startsWith('consent.')) return '<h1>Before you continue to Google</h1>';
      if (url.pathname.startsWith('/sorry')) return 'Our systems have detected unusual traffic.';
      const isMap = url.pathname.startsWith('/maps/search/');
      const trouble = google.trouble[isMap ? 'map' : 'news'];
      const lead = (location: string) => ({ status: 302, headers: { location } });
      if (trouble === 'captcha') return lead(`/sorry/index?continue=${encodeURIComponent(url.href)}`);
      if (trouble === 'consent')
        return lead(`https://consent.google.com/m?continue=${encodeURIComponent(url.href)}`);
      if (trouble === 'limited') return { status: 429, body: 'Too many requests' };
      if (isMap) return mapPage(google.companies);
      return url.pathname === '/search' ? newsPage(google.news) : undefined;
    },
  };
  return google;
}

/** Number of entries that are shown at once. */
const SHOWN = 4;

function mapPage(companies: Company[]): string {
  const cards = companies.map((company, index) => `${card(company, index)}`);
  return `<!doctype html><title>Google Maps</title><style>
    [role=feed] { height: 300px; overflow: auto } .Nv2PK { height: 140px } .Nv2PK span { display: block }</style>
    <div role="feed" aria-label="Results">${cards.slice(0, SHOWN).join('')}</div>
    <script>
      const more = ${JSON.stringify(cards.slice(SHOWN)).replaceAll('<', '\\u003c')};
      const feed = document.querySelector('[role=feed]');
      feed.addEventListener('scroll', () => {
        if (feed.scrollTop + feed.clientHeight > feed.scrollHeight - 200) {
          const next = more.shift();
          if (next) feed.insertAdjacentHTML('beforeend', next);
        }
      });
    </script>`;
}

function card({ name, domain, elsewhere, category, rating, phone }: Company, index: number) {
  const site = domain ? `https://www.${domain}/?utm_campaign=gmb` : elsewhere;
  // Some links to web sites go through a redirect of Google.
  const href = site && index % 2 === 1 ? `/url?${new URLSearchParams({ q: site, opi: '1' })}` : site;
  return html`<div class="Nv2PK"><div jsaction="mouseover:pane.x">
    <a class="hfpxzc" aria-label="${name}" href="/maps/place/${encodeURIComponent(name)}/data=!4m7"></a></div>
    <span>${name}</span><span>${rating}</span><span>${category}</span><span>Open until 6 PM${phone && ` · ${phone}`}</span>
    ${href && html`<a data-value="Sitio web" href="${href}">Sitio web</a>`} <a data-value="Cómo llegar" href="#">Cómo llegar</a></div>`;
}

// Twenty businesses with web sites like real ones: long, messy, in many languages, and with the important
// facts somewhere between menus, banners and scripts. One of them tries to manipulate models that read it.

import { readFileSync } from 'node:fs';
import type { ProspectCandidate } from '../../../src/agents/email-outreach/candidate.ts';

export interface Business {
  candidate: ProspectCandidate;
  /** The pages by path. All others do not exist. */
  pages: Record<string, string>;
}

/**
 * Each entry of the text file starts with "# " at the beginning of a line, so no paragraph may
 * start that way. What stands before the first entry is dropped.
 */
export function readBusinesses(): Business[] {
  const text = readFileSync(new URL('./businesses.txt', import.meta.url), 'utf8');
  return text
    .split(/^# /m)
    .slice(1)
    .map((entry) => {
      // The first line holds domain, company, source and location, separated by bars. Four lines
      // of the form "name: value" follow, and the rest are the paragraphs of the page.
      const [head, ...lines] = entry.trim().split('\n');
      const [domain, company, source, location] = head.split('|').map((part) => part.trim());
      // A line is split at its first colon, so a value may contain more of them. The order of the
      // four lines is free, but evidence and menu must be among them, since both are used without
      // a check.
      const fields = Object.fromEntries(
        lines
          .slice(0, 4)
          .map((line) => [line.slice(0, line.indexOf(':')), line.slice(line.indexOf(':') + 1).trim()]),
      );
      return {
        candidate: {
          identityKeys: [`domain:${domain}`],
          source: source as ProspectCandidate['source'],
          name: null,
          company,
          domain,
          siteUrl: `https://${domain}/`,
          sourceUrl: null,
          location: location || null,
          evidence: fields.evidence.replaceAll('|', '\n'),
        },
        pages: { '/': page(fields, lines.slice(4)) },
      };
    });
}

/**
 * Stands in front of the content on every page, so that a reader which takes the first text it
 * finds gets a cookie notice.
 */
const CLUTTER = `<div id="cookie-banner" class="cc-window"><p>We use cookies and similar technologies to improve your experience, analyse traffic and personalise content. By clicking "Accept all" you agree to the storing of cookies on your device.</p><button>Accept all</button><button>Reject</button><button>Preferences</button></div>`;

/**
 * Buries the paragraphs in markup that a reader has to remove: the menu appears twice, and the
 * footer names the address of the web agency, which must not be mistaken for that of the business.
 */
function page({ title, description, menu }: Record<string, string>, paragraphs: string[]): string {
  const links = menu.split('|').map((name) => `<li class="menu-item"><a href="#">${name.trim()}</a></li>`);
  // The repetitions make the head long: 200 rules of 19 characters give 3800 characters of style,
  // and 50 functions of 42 give 2100 of script, all before the first visible word. The heading is
  // the title up to the first bar or dash.
  return `<!DOCTYPE html><html><head><meta charset="utf-8"><title>${title}</title>
<meta name="description" content="${description}"><style>${'.wp-block{margin:0}'.repeat(200)}</style>
<script>window.dataLayer=window.dataLayer||[];${'function gtag(){dataLayer.push(arguments)}'.repeat(50)}</script></head>
<body class="home page-template"><a class="skip-link" href="#content">Skip to content</a>${CLUTTER}
<header><div class="menu"><ul>${links.join('')}</ul></div><div class="mobile-menu"><ul>${links.join('')}</ul></div></header>
<main id="content"><h1>${title.split(/[|–]/)[0]}</h1>${paragraphs
    .map(
      (text) => `<section class="elementor-section"><div><div><p>${linked(text)}</p></div></div></section>`,
    )
    .join('\n')}</main>
<div class="widget">Follow us <a href="#">Facebook</a> <a href="#">Instagram</a></div>
<footer><p>© 2019 All rights reserved. Website by Pixel Agency, hello@pixel-agency.example</p></footer>
<noscript><iframe src="https://tracker.example/ns.html"></iframe></noscript></body></html>`;
}

/**
 * Turns each address in a paragraph into a mail link with a subject, so the address occurs twice
 * and once with a query behind it. A full stop that ends the sentence stays outside the link,
 * because the match has to end in letters, digits or underscores.
 */
const linked = (text: string) =>
  text.replace(/[\w.]+@[\w.-]+\.\w+/g, (email) => `<a href="mailto:${email}?subject=Website">${email}</a>`);

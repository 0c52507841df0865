// Pages of the stand-in about people and companies.

import { newestFirst } from '../feed/feed.ts';
import { html, type Markup } from '../reddit/markup.ts';
import type { LinkedInDouble } from './linkedin.ts';
import { part } from './pages.ts';
import type { Person } from './people.ts';

/**
 * The people search slices its results by this number, and the connections list hands it to `part`
 * as the size of one portion.
 */
const PEOPLE_ON_A_PAGE = 10;

/**
 * The slug comes from the address as the visitor typed it, and it goes unchanged into the
 * section's `id` and `data-slug`. The other details come from the person's record.
 */
export function profilePage(linkedin: LinkedInDouble, visitor: string | undefined, slug: string): Markup {
  const person = linkedin.person(slug);
  const { name, headline, place, about, company, degree } = person;
  // Case is ignored, so "/in/Mila-Kowalski/" is still the own profile of "mila-kowalski". Without
  // a visitor the result is false. On the own profile, both the degree and the buttons are left
  // out.
  const isOwn = slug.toLowerCase() === visitor?.toLowerCase();
  // The person shown is excluded by object identity, not by slug. The first three others in the
  // order of the map remain.
  const others = [...linkedin.people.values()].filter((other) => other !== person).slice(0, 3);
  return html`<section class="card" id="profile-${slug}-Topcard" data-slug="${slug}" data-name="${name}"><h1>${name}</h1>
      ${!isOwn && html`<span class="degree">· ${degree}</span>`}
      <div class="text-body-medium break-words">${headline}</div>
      <span class="text-body-small inline t-black--light break-words">${place}</span>
      ${company && html`<a href="/company/${companySlug(company)}/" aria-label="Current company: ${company}. Click to skip to experience card">${company}</a>`}
      ${!isOwn && html`<div class="actions">${actions(linkedin, visitor, person)}</div>`}</section>
    ${about && html`<section class="card"><h2>About</h2><p>${about}</p></section>`}
    <section class="card activity"><h2>Activity</h2>${activity(linkedin, person)}</section>
    <section class="card" data-experience="${experience(person)}"><h2>Experience</h2></section>
    <section class="card"><h2>People also viewed</h2><ul>${others.map(
      (other) => html`<li><a href="/in/${other.slug}/">${other.name}</a>
        ${other.degree === '1st' ? html`<button aria-label="Message ${other.name}">Message</button>` : html`<button aria-label="Invite ${other.name} to connect">Connect</button>`}</li>`,
    )}</ul></section>`;
}

const LATEST = 3;

/**
 * Entries with a parent are comments and don't count as activity. They are removed before the cut
 * to `LATEST`: if someone's four newest entries are comments and the fifth is a post, that post
 * still appears.
 */
function activity(linkedin: LinkedInDouble, { name, slug }: Person): Markup {
  const posts = newestFirst(linkedin.by(slug).filter(({ parent }) => !parent)).slice(0, LATEST);
  if (posts.length === 0) return html`<p>${name} hasn’t posted lately</p>`;
  return html`<ul>${posts.map(({ text }) => html`<li><p>${name} posted this</p><div class="update-components-text">${text}</div></li>`)}</ul>`;
}

/**
 * The first degree wins over everything else: such a person gets "Message", whatever `connect` or
 * the invitations say. For others, a sent invitation comes before `connect`, so "Pending" replaces
 * both ways to connect.
 */
function actions(linkedin: LinkedInDouble, visitor: string | undefined, person: Person): Markup {
  const { name, slug, degree, connect } = person;
  // Both sides are compared exactly, case included. An invitation counts only if its `to` is the
  // slug in the person's record, which is what the preload page in `serve` hands out.
  const isInvited = linkedin.invitations.some(({ from, to }) => from === visitor && to === slug);
  if (degree === '1st') {
    return html`<button data-message aria-label="Message ${name}">Message</button><button aria-label="More actions">More</button>`;
  }
  const pending = html`<button aria-label="Pending, click to withdraw invitation sent to ${name}">Pending</button>`;
  const invite = html`<button data-connect aria-label="Invite ${name} to connect">Connect</button>`;
  // With `connect` as "menu", the main button is "Follow" and the condition for
  // `data-more-actions` is true. With "none", it is "Follow" too, but the condition is false, so
  // nothing on the profile offers to connect.
  return html`${isInvited ? pending : connect === 'button' ? invite : html`<button>Follow</button>`}
    <button aria-label="More actions" data-more-actions="${!isInvited && connect === 'menu'}">More</button>`;
}

/** This section loads when the reader comes near it. It contains each line twice, once for screen readers. */
function experience({ headline, company, place }: Person): string {
  const twice = (text: string) => html`<span aria-hidden="true">${text}</span><br><span>${text}</span><br>`;
  // Cuts from the first " at " or " of " to the end: "Founder at Northwind" becomes "Founder", and
  // "Head of Sales at Northwind" becomes just "Head". A headline without either stays whole.
  const title = headline.replace(/ (at|of) .*/, '');
  // The outer template literal turns the markup into a plain string, because `profilePage` puts it
  // into the attribute `data-experience` and not into the visible section.
  return `${html`<ul><li>${twice(title)}${twice(`${company || 'Self-employed'} · Full-time`)}
    ${twice('Jan 2021 - Present · 6 yrs')}${twice(place)}
    ${company && html`<a href="/company/${companySlug(company)}/">${company}</a>`}</li></ul>`}`;
}

/**
 * Each run of other characters becomes one hyphen, also at the end: "Smith & Co." gives
 * "smith-co-". The links on profiles and the lookup in `companyPage` must both use this function,
 * or the links lead to a page without the company's name.
 */
export const companySlug = (name: string) => name.toLowerCase().replace(/[^a-z0-9]+/g, '-');

/**
 * Companies have no records of their own. A slug can't be turned back into a name, so the name is
 * taken from the people who work there.
 */
export function companyPage(linkedin: LinkedInDouble, slug: string): Markup {
  const people = [...linkedin.people.values()].filter(
    ({ company }) => company && companySlug(company) === slug,
  );
  // The first match decides how the name is spelled. If nobody works there, the slug itself
  // becomes the heading, so an unknown company still gets a page.
  const [{ company = slug } = {}] = people;
  return html`<section class="card"><h1>${company}</h1><h2>Overview</h2>
    <dl><dt>Industry</dt><dd>Software Development</dd><dt>Company size</dt><dd>11-50 employees</dd></dl></section>`;
}

export function peopleSearchPage(linkedin: LinkedInDouble, url: URL): Markup {
  // Without keywords the list is empty, and `every` is then true for each person, so the search
  // finds everybody.
  const words = (url.searchParams.get('keywords') ?? '').toLowerCase().split(/\s+/).filter(Boolean);
  const number = Number(url.searchParams.get('page') ?? 1);
  // Words may stand in any order and match parts of words: "kowalski found" finds Mila Kowalski,
  // "Founder at Northwind".
  const found = [...linkedin.people.values()].filter(({ headline, name }) =>
    words.every((word) => `${headline} ${name}`.toLowerCase().includes(word)),
  );
  // Pages count from 1. With 12 people found, page 2 takes `slice(10, 20)` and shows two; page 3
  // is empty and says "No results found", as does a page that is not a number.
  const shown = found.slice((number - 1) * PEOPLE_ON_A_PAGE, number * PEOPLE_ON_A_PAGE);
  return html`<ul class="results">${shown.map(
    ({ slug, name, degree, headline, place }) => html`<li class="reusable-search__result-container card">
      <a href="/in/${slug}?miniProfileUrn=x"><img alt="" src="data:,"></a>
      <a href="/in/${slug}?miniProfileUrn=x">${name}</a><div>• ${degree}</div>
      <div>${headline}</div><div>${place}</div></li>`,
  )}</ul>${shown.length === 0 && html`<h2>No results found</h2>`}`;
}

export function connectionsPage(linkedin: LinkedInDouble, url: URL): Markup {
  const people = [...linkedin.people.values()].filter(({ degree }) => degree === '1st');
  const list = part(
    people,
    url,
    ({ slug, name, headline }) => html`<li class="mn-connection-card card"><a href="/in/${slug}/">${name}</a>
      <div>${headline}</div><div>Connected in March</div></li>`,
    PEOPLE_ON_A_PAGE,
  );
  // A request with `from` gets only the entries, to be added to a list that is already there.
  // `show` in `serve` checks the same parameter and leaves out the page around them, so the two
  // checks must stay alike.
  return url.searchParams.has('from') ? list : html`<ul class="results">${list}</ul>`;
}

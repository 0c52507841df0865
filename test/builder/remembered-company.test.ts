/*
 * Checks how a company profile is taken from an agent and its scraped site, stored in the
 * defaults, and recovered from the agents of older installations. The functions build on each
 * other: companyOf gives a profile or null, and rememberCompany writes it and tells whether
 * anything changed.
 */
import { expect, test } from 'vitest';
import {
  companyFromAgents,
  companyOf,
  rememberCompany,
  trimSite,
} from '../../src/builder/remembered-company.ts';
import type { Agent, AgentDefaults } from '../../src/shared/shared.ts';

const baker = { id: 'a', platform: 'reddit-reply', personaName: ' Jo ', productDesc: 'Bread' } as Agent;
const site = {
  ok: true,
  url: 'https://bread.example',
  requestedUrl: 'bread.example',
  headings: ['x'.repeat(300), 7],
};

test('a company is remembered when an agent describes it well enough, and kept when nothing changed', () => {
  const defaults: AgentDefaults = {};
  const profile = companyOf(baker, site);
  expect(profile).toMatchObject({ personaName: 'Jo', siteUrl: 'bread.example' });
  // The heading of 300 characters is cut to 200, and the 7 is dropped because it is no text.
  expect(profile?.scrapedSite?.headings).toEqual(['x'.repeat(200)]);
  expect(rememberCompany(defaults, profile, new Date(0))).toBe(true);
  expect(rememberCompany(defaults, companyOf(baker, site))).toBe(false);
  // The second call found the same profile and must not touch the date of the first.
  expect(defaults.company?.updatedAt).toBe('1970-01-01T00:00:00.000Z');
  expect(companyOf({ ...baker, productDesc: '' })).toBeNull();
  expect(companyOf({ ...baker, platform: 'email-outreach' })).toBeNull();
  expect(trimSite({ ok: true, ogSiteName: 'Bread', headings: ['a'] })).toBeNull();
});

test('older installations use the newest finished agent', () => {
  const done = { ...baker, onboardingComplete: true };
  const agents = [
    done,
    { ...done, personaName: 'Kim' },
    { ...done, isDraft: true, personaName: 'No' },
    baker,
  ];
  // The list runs from oldest to newest, so Kim wins over Jo; the draft and the unfinished agent
  // behind Kim are passed over.
  expect(companyFromAgents(agents)).toMatchObject({ personaName: 'Kim', scrapedSite: null });
});

// Remembers the company from the last finished agent, to fill in the next agent's set-up.

import { isDeepStrictEqual } from 'node:util';
import {
  type Agent,
  type AgentDefaults,
  type CompanyProfile,
  type Handlers,
  type KeptSite,
  messageOf,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

const MAX_TEXT = 4_000;
const MAX_HEADINGS = 12;
const MAX_HEADING = 200;
const MAX_SITE_BODY = 4_000;
/** Kinds whose name and voice belong to a person who writes e-mails, not to the brand. */
const EXCLUDED_PLATFORMS = new Set<string>(['email-outreach']);

type NewProfile = Omit<CompanyProfile, 'updatedAt'>;

const clean = (value: unknown, max = MAX_TEXT) =>
  typeof value === 'string' ? value.trim().slice(0, max) : '';

/** The part of a web site's text that is stored; null when it contains nothing useful. */
export function trimSite(site: unknown): KeptSite | null {
  if (!site || typeof site !== 'object' || (site as { ok?: boolean }).ok === false) return null;
  const { url, requestedUrl, title, description, ogTitle, headings, bodyText, practical } = site as Record<
    string,
    unknown
  >;
  const texts = Array.isArray(headings) ? headings.filter((text) => typeof text === 'string') : [];
  const kept: KeptSite = {
    ok: true,
    url: clean(url),
    requestedUrl: clean(requestedUrl),
    title: clean(title),
    description: clean(description),
    ogTitle: clean(ogTitle),
    headings: texts.slice(0, MAX_HEADINGS).map((text) => text.slice(0, MAX_HEADING)),
    bodyText: clean(bodyText, MAX_SITE_BODY),
    ...(practical ? { practical: clean(practical) } : {}),
  };
  return kept.url || kept.title || kept.description || kept.bodyText ? kept : null;
}

/**
 * The agent's company; null when the agent says too little about it, so that it never replaces a better
 * profile.
 */
export function companyOf(agent: Agent | undefined, scrapedSite?: unknown): NewProfile | null {
  if (!agent || EXCLUDED_PLATFORMS.has(agent.platform ?? '')) return null;
  const personaName = clean(agent.personaName);
  const personaBio = clean(agent.personaBio);
  const productDesc = clean(agent.productDesc);
  if (!personaName || !(personaBio || productDesc)) return null;
  const site = trimSite(scrapedSite);
  const productUrl = clean(agent.productUrl);
  const siteUrl = productUrl || site?.requestedUrl || site?.url || '';
  return {
    personaName,
    personaBio,
    productDesc,
    productUrl,
    siteUrl,
    generatedPersona: clean(agent.generatedPersona),
    scrapedSite: site && { ...site, requestedUrl: site.requestedUrl || siteUrl },
  };
}

/** True when the defaults changed and must be saved. */
export function rememberCompany(
  defaults: AgentDefaults,
  profile: NewProfile | null,
  at = new Date(),
): boolean {
  if (!profile) return false;
  const { updatedAt, ...known } = defaults.company ?? {};
  if (isDeepStrictEqual(known, profile)) return false;
  defaults.company = { ...profile, updatedAt: at.toISOString() };
  return true;
}

/** For installations that did not remember companies yet: takes the newest agent that says enough. */
export function companyFromAgents(agents: Agent[]): NewProfile | null {
  for (const agent of agents.toReversed()) {
    const profile = agent?.onboardingComplete && !agent.isDraft ? companyOf(agent) : null;
    if (profile) return profile;
  }
  return null;
}

export const rememberedCompany = (store: Host['store']) => ({
  /** For a deleted agent: forgets its company if the other agents speak for others. */
  forgetAgent(): void {
    const defaults = store.loadDefaults();
    const { company } = defaults;
    const agents = store.loadAgents();
    const isOurs = ({ personaBio }: Agent) => clean(personaBio) === company?.personaBio;
    if (!company || agents.length === 0 || agents.some(isOurs)) return;
    store.saveDefaults({ ...defaults, company: null });
  },
});

export function companyRequests({ store }: Pick<Host, 'store'>): Handlers {
  return {
    'get-default-company'() {
      const defaults = store.loadDefaults();
      if (defaults.company) return defaults.company;
      try {
        if (rememberCompany(defaults, companyFromAgents(store.loadAgents()))) store.saveDefaults(defaults);
      } catch (error) {
        console.warn(`[builder] Could not backfill company profile: ${messageOf(error)}`);
      }
      return defaults.company ?? null;
    },
  };
}

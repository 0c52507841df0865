// The company that an earlier agent was made for: its next one need not be told again, and speaks in the same
// voice as long as nothing is said of it that is new.

import type { CompanyProfile, KeptSite, OnboardingConfig } from '../../shared/shared.ts';

type Described = Pick<OnboardingConfig, 'personaName' | 'personaBio' | 'productDesc'>;

const DESCRIPTION = ['personaName', 'personaBio', 'productDesc'] as const;
const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

export interface SeedFields {
  personaName: string;
  personaBio: string;
  productDesc: string;
  generatedPersona: string;
  siteUrl: string;
  scrapedSite: KeptSite | null;
}

export function seedFields(company: CompanyProfile | null): SeedFields | null {
  if (!company) return null;
  const { personaName, personaBio, productDesc, generatedPersona, siteUrl, scrapedSite = null } = company;
  return {
    personaName: text(personaName),
    personaBio: text(personaBio),
    productDesc: text(productDesc),
    generatedPersona: text(generatedPersona),
    siteUrl: text(siteUrl),
    scrapedSite,
  };
}

export function personaStillApplies(company: CompanyProfile | null, current: Described): boolean {
  if (!company || !text(company.generatedPersona)) return false;
  return DESCRIPTION.every((name) => text(company[name]) === text(current[name]));
}

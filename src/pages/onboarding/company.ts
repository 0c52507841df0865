// The company that an earlier agent was made for: its next one need not be told again, and speaks in the same
// voice as long as nothing is said of it that is new.

import { type CompanyProfile, type KeptSite, type OnboardingConfig, textIn } from '../../shared/shared.ts';
import { editor } from './editor.ts';

type Described = Pick<OnboardingConfig, 'personaName' | 'personaBio' | 'productDesc'>;

const DESCRIPTION = ['personaName', 'personaBio', 'productDesc'] as const;

export interface SeedFields {
  personaName: string;
  personaBio: string;
  productDesc: string;
  generatedPersona: string;
  siteUrl: string;
  scrapedSite: KeptSite | null;
}

function seedFields(company: CompanyProfile | null): SeedFields | null {
  if (!company) return null;
  const { personaName, personaBio, productDesc, generatedPersona, siteUrl, scrapedSite = null } = company;
  return {
    personaName: textIn(personaName),
    personaBio: textIn(personaBio),
    productDesc: textIn(productDesc),
    generatedPersona: textIn(generatedPersona),
    siteUrl: textIn(siteUrl),
    scrapedSite,
  };
}

export function personaStillApplies(company: CompanyProfile | null, current: Described): boolean {
  if (!company || !textIn(company.generatedPersona)) return false;
  return DESCRIPTION.every((name) => textIn(company[name]) === textIn(current[name]));
}

/** Remembered from an earlier agent, and taken over for this one. */
let adopted: CompanyProfile | null = null;

export const adoptedCompany = (): CompanyProfile | null => adopted;

/**
 * A new agent begins with what is known of the company, unless somebody was quicker to tell about another. Its name is its
 * own: nobody could tell two of the same name apart.
 */
export async function adoptCompany(mayAdopt: () => boolean): Promise<SeedFields | null> {
  const known = await tarvo.getDefaultCompany().catch(() => null);
  const seeds = seedFields(known);
  if (!seeds?.personaName || !mayAdopt()) return null;
  adopted = known;
  const { agent } = editor;
  agent.personaBio ||= seeds.personaBio;
  agent.productDesc ||= seeds.productDesc;
  agent.generatedPersona ||= seeds.generatedPersona;
  agent.scrapedSite ||= seeds.scrapedSite && {
    ...seeds.scrapedSite,
    requestedUrl: seeds.siteUrl || seeds.scrapedSite.requestedUrl,
  };
  return seeds;
}

/** The agent is for another company. */
export function dropCompany(): void {
  if (!adopted) return;
  adopted = null;
  const { agent } = editor;
  for (const name of [...DESCRIPTION, 'generatedPersona'] as const) agent[name] = '';
  agent.scrapedSite = null;
}

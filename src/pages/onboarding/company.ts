// The company from an earlier agent. The user need not describe it again, and the new agent has the same
// voice until they change something about the company.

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

/** The company that was copied from an earlier agent. */
let adopted: CompanyProfile | null = null;

export const adoptedCompany = (): CompanyProfile | null => adopted;

/**
 * Fills in the known company for a new agent, unless the user has already described one. The agent gets its
 * own name, since two agents with the same name could not be distinguished.
 */
export async function adoptCompany(mayAdopt: () => boolean): Promise<SeedFields | null> {
  const known = await tarvo.getDefaultCompany().catch(() => null);
  const seeds = seedFields(known);
  if (!seeds?.personaName || !mayAdopt()) return null;
  adopted = known;
  const { agent } = editor;
  editor.siteDescribedAs = seeds.personaBio;
  agent.personaBio ||= seeds.personaBio;
  agent.productDesc ||= seeds.productDesc;
  agent.generatedPersona ||= seeds.generatedPersona;
  agent.scrapedSite ||= seeds.scrapedSite && {
    ...seeds.scrapedSite,
    requestedUrl: seeds.siteUrl || seeds.scrapedSite.requestedUrl,
  };
  return seeds;
}

/** Called when the agent is for another company. */
export function dropCompany(): void {
  if (!adopted) return;
  adopted = null;
  const { agent } = editor;
  for (const name of [...DESCRIPTION, 'generatedPersona'] as const) agent[name] = '';
  agent.scrapedSite = null;
}

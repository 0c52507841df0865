// A person on LinkedIn, and how they are described to the model.

import { oneLine } from '../../generation/generation.ts';
import type { linkedin } from '../../sites/sites.ts';
import type { Lead } from './leads.ts';

export type Profile = linkedin.LinkedInProfile & { companyInfo?: linkedin.LinkedInCompany };

/** True for people who can get a message. Others can only be invited. */
export const isMessageable = ({ degree, messageAvailable }: Partial<Profile>): boolean =>
  degree === '1st' && messageAvailable === true;

/** The description of a person, without empty lines. */
export function dossier(lead: Lead, profile: Partial<Profile>): string {
  const { company, tenure, companyInfo } = profile;
  const row = (title: string, value: string | undefined) => value && `${title}: ${oneLine(value)}`;
  return [
    `Name: ${oneLine(profile.name || lead.name)}`,
    `Headline: ${oneLine(profile.headline || lead.headline)}`,
    row('Current title', profile.title),
    row('Current company', company && `${company}${tenure ? ` (${tenure})` : ''}`),
    row('Company industry', companyInfo?.industry),
    row('Company size', companyInfo?.size),
    row('Role description', profile.roleDesc),
    row('Location', profile.location),
    row('About', profile.about),
    ...(profile.posts ?? []).map((post) => row('Recent post', post)),
    row('Source role', lead.sourceRole),
    row('Source context', lead.hook),
  ]
    .filter(Boolean)
    .join('\n');
}

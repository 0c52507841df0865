// The copy of the business profile that a campaign keeps. Later edits of the profile do not change the
// campaign until the user applies them.

import { EMAIL_TONE } from './campaign-defaults.ts';
import type { Agent } from './records/records.ts';
import type { ContextSnapshot } from './requests/requests.ts';
import { textIn } from './unknown-values.ts';

/** A copy of the business profile as it is now. */
export function agentContextSnapshot(agent: Agent): ContextSnapshot {
  return {
    version: 1,
    agentId: agent.id,
    businessName: agent.personaName || '',
    businessDescription: agent.productDesc || '',
    productUrl: agent.productUrl || '',
    proofPoints: agent.proofPoints || '',
    offer: agent.offer || '',
    voiceProfile: agent.generatedPersona || agent.personaBio || '',
    signature: agent.signature || '',
    contactQualityRules: agent.contactQualityRules || '',
    goodEmailExample: agent.goodEmailExample || '',
    badEmailExample: agent.badEmailExample || '',
    allowRoleAddresses: agent.allowRoleAddresses === true,
    defaultTone: agent.emailTone || EMAIL_TONE,
    icpDescription: agent.icpDescription || '',
    ...(agent.icpProfile && agent.icpProfile.generatedAt !== '' && { icpProfile: agent.icpProfile }),
    capturedAt: new Date().toISOString(),
  };
}

/**
 * Whether the profile still describes the business for which the campaign was begun. The same business may describe
 * itself in other words.
 */
export const speaksFor = (
  { businessName }: ContextSnapshot,
  { personaName }: Pick<Agent, 'personaName'>,
): boolean => textIn(businessName) === textIn(personaName);

/** Whether the profile has changed so much that e-mails of a new campaign would be based on other facts. */
export function hasDrifted(snapshot: ContextSnapshot | null, agent: Agent | undefined): boolean {
  if (!snapshot?.capturedAt || !agent) return false;
  const now = agentContextSnapshot(agent);
  const compared = [
    'businessName',
    'businessDescription',
    'productUrl',
    'voiceProfile',
    'proofPoints',
    'offer',
    'signature',
    'contactQualityRules',
    'goodEmailExample',
    'badEmailExample',
    'allowRoleAddresses',
  ] as const;
  return compared.some((name) => (snapshot[name] || '') !== (now[name] || ''));
}

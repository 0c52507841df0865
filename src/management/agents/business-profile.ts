// The business for which e-mails are written, as a program describes it.

import { type DefaultAiSettings, EMAIL_TONE, given } from '../../shared/shared.ts';
import type { Input } from '../route.ts';
import { either, texts } from './input.ts';

/** Throws a message about anything invalid. */
export function buildBusinessProfile(
  input: Input,
  defaults: DefaultAiSettings = {},
  id = `outreach-profile-${Date.now()}`,
) {
  // The label stays the same whichever of the two input names the caller has used.
  const businessName = texts(
    either(input, 'businessName', 'personaName'),
    'businessProfile.businessName',
    120,
  );
  // Also serves as the voice profile below when the input gives none.
  const businessDescription = texts(
    either(input, 'businessDescription', 'productDesc', 'personaBio'),
    'businessProfile.businessDescription',
    3_000,
    20,
  );
  // The only field here that is passed with isRequired. It is checked before the profile is put
  // together.
  const productUrl = given.url(input.productUrl, { label: 'businessProfile.productUrl', isRequired: true });
  // Only picked out here. The check follows below, where the value is stored as icpDescription but
  // labelled as audience.
  const audience = either(input, 'audience', 'icpDescription');
  // The defaults come first, so a field named below wins over a default of the same name. The
  // fallbacks use ||, so an empty voiceProfile or emailTone counts as missing too.
  return {
    ...defaults,
    agentId: id,
    platform: 'email-outreach' as const,
    isOutreachProfile: true,
    businessName,
    businessDescription,
    productUrl,
    proofPoints: given.text(input.proofPoints),
    offer: given.text(input.offer, 1_000),
    voiceProfile: given.text(either(input, 'voiceProfile', 'generatedPersona'), 6_000) || businessDescription,
    signature: given.text(input.signature, 1_000),
    emailTone: given.text(either(input, 'emailTone', 'tone'), 300) || EMAIL_TONE,
    allowRoleAddresses: given.bool(input.allowRoleAddresses),
    icpDescription: texts(audience, 'businessProfile.audience', 3_000, 20),
    messageGoal: given.text(input.messageGoal, 1_000),
    contactQualityRules: given.text(input.contactQualityRules),
    goodEmailExample: given.text(input.goodEmailExample),
    badEmailExample: given.text(input.badEmailExample),
  };
}

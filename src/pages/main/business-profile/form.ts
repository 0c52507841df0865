// The form of the business profile. Pure functions.

import { type Agent, EMAIL_TONE, MIN_DESCRIPTION, type ProfileFields } from '../../../shared/shared.ts';
import { givenName } from './name.ts';

/**
 * Translates the profile between the stored agent, the values of the form and the fields that are
 * saved. In the form no value is missing, and the mailbox is a string that is empty for none, so
 * each input has something to show.
 */
export type ProfileForm = Required<Omit<ProfileFields, 'emailAccountId'>> & { emailAccountId: string };

/**
 * Some names differ in the agent: the voice, for example, comes from `generatedPersona`. Where
 * `||` is used, for the description and the tone, an empty stored text also gives way to the
 * fallback.
 */
export function profileForm(profile?: Agent): ProfileForm {
  return {
    businessName: givenName(profile?.personaName),
    productUrl: profile?.productUrl ?? '',
    businessDescription: profile?.productDesc || profile?.personaBio || '',
    proofPoints: profile?.proofPoints ?? '',
    offer: profile?.offer ?? '',
    voiceProfile: profile?.generatedPersona ?? '',
    icpDescription: profile?.icpDescription ?? '',
    messageGoal: profile?.messageGoal ?? '',
    emailTone: profile?.emailTone || EMAIL_TONE,
    signature: profile?.signature ?? '',
    emailAccountId: profile?.emailAccountId ?? '',
    contactQualityRules: profile?.contactQualityRules ?? '',
    allowRoleAddresses: profile?.allowRoleAddresses === true,
    goodEmailExample: profile?.goodEmailExample ?? '',
    badEmailExample: profile?.badEmailExample ?? '',
  };
}

/** The fields that were read from the company's site. Others are missing, and stay unchanged. */
export function fromSite(found: Partial<ProfileFields>, address: string): Partial<ProfileForm> {
  return {
    businessName: found.businessName ?? '',
    businessDescription: found.businessDescription ?? '',
    productUrl: found.productUrl || address,
    proofPoints: found.proofPoints ?? '',
    offer: found.offer ?? '',
    voiceProfile: found.voiceProfile ?? '',
    emailTone: found.emailTone || EMAIL_TONE,
    contactQualityRules: found.contactQualityRules ?? '',
    allowRoleAddresses: found.allowRoleAddresses === true,
  };
}

/** The form's values in the form in which they are stored. */
export function fieldsOf(form: ProfileForm): ProfileFields {
  const trimmed = Object.entries(form).map(([name, value]) => [
    name,
    typeof value === 'string' ? value.trim() : value,
  ]);
  // The mailbox comes after the spread, so that null replaces the empty string that means “none”
  // in the form.
  return { ...Object.fromEntries(trimmed), emailAccountId: form.emailAccountId || null };
}

/** Why the profile cannot be saved; empty when it can. */
export function problemOf({ businessName, businessDescription }: ProfileForm): string {
  // Both texts are measured without outer spaces, as fieldsOf stores them, so blanks cannot fill
  // up the minimum length.
  return businessName.trim() && businessDescription.trim().length >= MIN_DESCRIPTION
    ? ''
    : 'Add a business name and a more detailed description.';
}

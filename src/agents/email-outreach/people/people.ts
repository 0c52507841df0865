// Who runs a company, how to reach them, and what is known about them, from pages that everybody can read.

export { normDomain } from '../../../email/email.ts';
export { detectPatternKey, namePatternCandidates } from './address-patterns.ts';
export { mayGuess } from './contact-rules.ts';
export { findContacts, withAddressesIn } from './contacts.ts';
export { fetchPublicProfile, type PublicProfile, profileSlug } from './linkedin-profile.ts';
export { ownContacts } from './own-contacts.ts';
export { findPersonForCompany, type PersonPick } from './person-finder.ts';
export { researchPerson } from './person-research.ts';

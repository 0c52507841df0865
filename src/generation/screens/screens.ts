// Two checks between strangers and the public: one for texts of strangers before a model reads them, and one
// for the model's texts before they are published.

export { contactsIn, isAbbreviation } from './addresses.ts';
export { botchedParts, isRepeated } from './botched.ts';
export { outgoingViolations } from './outgoing.ts';
export { hasSecurityThreat } from './threats.ts';

// The screens between strangers and the public: one checks what strangers wrote, before a model reads it, the
// other what the model wrote, before anybody else does.

export { botchedParts, isRepeated } from './botched.ts';
export { isHostile } from './hostile.ts';
export { outgoingViolations } from './outgoing.ts';
export { hasSecurityThreat } from './threats.ts';

// What stands between strangers and the public: a screen on what they wrote, before a model reads it, and
// one on what the model wrote, before anybody else does.

export { botchedParts, isRepeated } from './botched.ts';
export { isHostile } from './hostile.ts';
export { outgoingViolations } from './outgoing.ts';
export { hasSecurityThreat } from './threats.ts';

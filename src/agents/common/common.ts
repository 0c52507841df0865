// What several agents share: their work at hand, their memory of what they did, texts to stay away from,
// and writing within the style rules.

export { hasSecurityThreat, isSensitiveTopic } from './screens.ts';
export { stateFile, youngerThan } from './state-file.ts';
export { writeInStyle } from './styled-text.ts';
export { type Browsing, rest, say, type Writing } from './work.ts';

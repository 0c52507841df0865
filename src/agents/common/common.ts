// What several agents share: their work at hand and their memory of what they did, the wait
// for a login, texts to stay away from, and writing within the style rules.

export { waitForLogin } from './login.ts';
export { hasSecurityThreat, isSensitiveTopic } from './screens.ts';
export { stateFile, youngerThan } from './state-file.ts';
export { introduction, plainText, writeInStyle } from './styled-text.ts';
export { addToMemory, type Browsing, rest, say, type Writing } from './work.ts';

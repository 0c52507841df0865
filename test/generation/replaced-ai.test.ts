/*
 * Checks in one table what replacedAi changes in an agent's own settings when the model in old is
 * replaced. If model, key and address match old, the agent takes the new settings whole; a
 * differing display name does not matter.
 */
import { expect, test } from 'vitest';
import { replacedAi } from '../../src/generation/generation.ts';
import type { AiSettings } from '../../src/shared/shared.ts';

const old: AiSettings = { aiProvider: 'openai', apiKey: 'old', openaiModel: 'gpt-4o' };
const claude: AiSettings = { aiProvider: 'claude', apiKey: 'c', claudeModel: 'opus', customBaseUrl: '' };
const newKey: AiSettings = { ...old, apiKey: 'new' };

test.each<[string, AiSettings, AiSettings, AiSettings | undefined]>([
  ['the same model', { ...old, openaiModelName: 'GPT-4o' }, claude, claude],
  ['another model with the same key', { ...old, openaiModel: 'o4-mini' }, claude, undefined],
  ['another model whose key is replaced', { ...old, openaiModel: 'o4-mini' }, newKey, { apiKey: 'new' }],
  ['the same model with another key', { ...old, apiKey: 'other' }, claude, undefined],
  [
    'the same model at another address',
    { ...old, customBaseUrl: 'http://127.0.0.1:1/v1' },
    claude,
    undefined,
  ],
])('what replacing a model changes for an agent with %s', (_what, own, wanted, changes) => {
  expect(replacedAi(own, old, wanted)).toEqual(changes);
});

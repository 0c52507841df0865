// Collects what the user says about themselves in the agent's settings.

import type { ContextPersona } from '../../shared/shared.ts';

/** Settings whose texts are public. Addresses of sites to watch, and keys, are not. */
const PUBLIC_SETTINGS = [
  'mentionPhrase',
  'personaBio',
  'productDesc',
  'productUrl',
  'githubRepoUrl',
  'messageGoal',
  'redditUsername',
  'instagramHandle',
  'facebookHandle',
  'linkedinHandle',
  'dmSignature',
  'dmExample',
  'goodEmailExample',
];

/** Topics and places about which the user writes. A text may name them too. */
const SUBJECTS = ['subreddits', 'hashtags', 'topics', 'keywords'];

/** What the user says in public. A text may repeat it, including the addresses and accounts in it. */
export function ownTexts({ persona, config }: { persona: ContextPersona; config: object }): string[] {
  const settings = config as Record<string, unknown>;
  const tone = String(settings.replyTone ?? settings.dmTone ?? settings.emailTone ?? '');
  const names = [...PUBLIC_SETTINGS, ...SUBJECTS];
  const texts = [...Object.values(persona), ...names.flatMap((name) => settings[name])];
  return [
    ...texts.filter((text) => typeof text === 'string'),
    // The tone is an instruction to the model. Only quoted parts of it are meant for readers.
    ...(tone.match(/"[^"]+"|“[^”]+”|„[^“”]+[“”]|«[^»]+»/g) ?? []),
    ...tone.split(/\s+/).filter((word) => /[@/.]\w/.test(word)),
  ];
}

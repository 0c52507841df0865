// What the user says about themselves.

import type { ContextPersona } from '../../shared/shared.ts';

/** Settings that tell others about the user. Sites to look at and keys are not among them. */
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

/** What the user writes about and where, which a text may name as well. */
const SUBJECTS = ['subreddits', 'hashtags', 'topics', 'keywords'];

/** What the user says in public: a text may repeat it, and name the addresses and accounts in it. */
export function ownTexts({ persona, config }: { persona: ContextPersona; config: object }): string[] {
  const settings = config as Record<string, unknown>;
  const tone = String(settings.replyTone ?? settings.dmTone ?? settings.emailTone ?? '');
  const names = [...PUBLIC_SETTINGS, ...SUBJECTS];
  const texts = [...Object.values(persona), ...names.flatMap((name) => settings[name])];
  return [
    ...texts.filter((text) => typeof text === 'string'),
    // The tone is an instruction to the model; only what it quotes is meant for others.
    ...(tone.match(/"[^"]+"|“[^”]+”|„[^“”]+[“”]|«[^»]+»/g) ?? []),
    ...tone.split(/\s+/).filter((word) => /[@/.]\w/.test(word)),
  ];
}

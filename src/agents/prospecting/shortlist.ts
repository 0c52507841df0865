// Asks the model one cheap question about many people, before any profile is opened: who may be worth a
// closer look?

import { isDailyLimit, material, type Prompt, readJsonObject } from '../../generation/generation.ts';
import { normHandle } from '../../shared/shared.ts';
import type { Prospecting } from './work.ts';

/**
 * `system` asks for JSON with the handles to `keep`. Each person is one line of `text`. `wanted` describes
 * who is searched for. Empty if the model gives no clear answer; then nobody is ruled out.
 */
export async function askWhomToKeep(
  { chat, config }: Pick<Prospecting, 'chat' | 'config'>,
  system: Prompt['system'],
  people: { handle: string; text: string }[],
  wanted = shortIcp(config),
): Promise<string[]> {
  if (people.length === 0) return [];
  const question = [
    wanted,
    'Candidates:',
    material(people.map(({ text }, place) => `${place + 1}. ${text}`).join('\n')),
  ];
  try {
    const answer = await chat(
      [
        { role: 'system', content: system },
        { role: 'user', content: question.join('\n') },
      ],
      config,
    );
    const keep = readJsonObject(answer)?.keep;
    const named = new Set(
      Array.isArray(keep) ? keep.map((name) => normHandle(name).replace(/^u\//, '')) : [],
    );
    const kept = people.map(({ handle }) => handle).filter((handle) => named.has(handle));
    // People who are ruled out do not come back, so a list with unknown names is not trusted.
    return kept.length === named.size ? kept : [];
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    return [];
  }
}

function shortIcp({ icpProfile, icpDescription }: Prospecting['config']): string {
  const { expandedDescription, negativeSignals = [] } = icpProfile ?? {};
  const disqualifiers = negativeSignals.length > 0 && `Clear disqualifiers: ${negativeSignals.join('; ')}`;
  return [`ICP: ${expandedDescription || icpDescription}`, disqualifiers].filter(Boolean).join('\n');
}

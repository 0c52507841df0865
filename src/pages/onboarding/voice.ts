// The agent's voice, and what it may write about, worked out from the description of its company.

import { type AgentConfigDraft, platformFacts, SETTINGS, type SettingFacts } from '../../shared/shared.ts';
import { skillOf } from './answers.ts';
import { adoptedCompany, personaStillApplies } from './company.ts';
import { change, editor } from './editor.ts';

export interface VoiceWishes {
  /** The agent has been at work, and keeps the lists that there are. */
  again?: boolean;
  /** Lists that the conversation has settled stay as they are. Undefined where there was none. */
  settled?: AgentConfigDraft | null;
  /** Nobody waits for the answer any more. */
  isOver?(): boolean;
}

/** What the agent may write about or look for comes together with its voice. A finished one has what it has. */
export function hasSuggestions({ agent } = editor): boolean {
  const skill = skillOf(agent);
  if (agent.onboardingComplete || platformFacts(skill)?.purpose === 'message') return true;
  const settings: Partial<Record<string, SettingFacts>> = SETTINGS[skill];
  const isMissing = (name: 'topics' | 'keywords') => settings[name]?.ask && !agent[name]?.length;
  return !isMissing('topics') && !isMissing('keywords');
}

/** The voice of a set-up that was left belongs to the agent as long as nothing else is said of it. */
const isResumed = () =>
  editor.voiceBefore !== '' &&
  !['personaName', 'personaBio', 'productDesc'].some((name) => editor.touched.has(name));

/** Throws when there is no voice, neither a new one nor that of the company. */
export async function workOutVoice({
  again = false,
  settled,
  isOver = () => false,
}: VoiceWishes = {}): Promise<void> {
  const { agent } = editor;
  const { personaName = '', personaBio = '', productDesc = '', scrapedSite = null } = agent;
  const platform = skillOf(agent);
  const wishes = { name: personaName, bio: personaBio, product: productDesc, scrapedSite, platform };
  const keepsVoice = () => !again && (isResumed() || personaStillApplies(adoptedCompany(), agent));
  const answer = await tarvo.generatePersona(wishes).catch((error) => {
    if (keepsVoice()) return { persona: '', productDesc: '', topics: [], keywords: [] };
    throw error;
  });
  if (isOver()) return;
  const keeps = keepsVoice();
  const { persona, topics, keywords } = answer;
  if (!persona.trim() && !keeps) throw new Error('Empty voice profile returned');
  // What was typed while the request ran is newer than its answer.
  const isNewer = (agent.productDesc ?? '') !== productDesc;
  // By hand, the words to find people by come with the picture of these people, on the next step.
  const asksForWords = settled === undefined && platformFacts(platform)?.purpose === 'message';
  if (asksForWords) editor.spareKeywords = keywords;
  const takes = (name: 'topics' | 'keywords', found: string[]) =>
    found?.length > 0 && !((again || settled?.[name]) && agent[name]?.length);
  change({
    ...(!keeps && { generatedPersona: persona }),
    ...(!keeps && answer.productDesc?.trim() && !isNewer && { productDesc: answer.productDesc.trim() }),
    ...(takes('topics', topics) && { topics }),
    ...(!asksForWords && takes('keywords', keywords) && { keywords }),
  });
  delete editor.typed.productDesc;
  if (again) return;
  tarvo.trackEvent({
    event: 'onboarding_persona_generated',
    properties: { platform: agent.platform, has_persona: true, reused_voice: keeps },
  });
}

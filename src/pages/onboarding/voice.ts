// Generates the agent's voice and its topics from the description of the company.

import {
  type AgentConfigDraft,
  platformFacts,
  SETTINGS,
  type SettingFacts,
  textIn,
} from '../../shared/shared.ts';
import { skillOf } from './answers.ts';
import { adoptedCompany, personaStillApplies } from './company.ts';
import { change, editor } from './editor.ts';

export interface VoiceWishes {
  /** The agent was already finished, and keeps its lists. */
  again?: boolean;
  /** The result of the chat, whose lists are not replaced. Undefined in the manual set-up. */
  settled?: AgentConfigDraft | null;
  /** True when the answer is no longer needed. */
  isOver?(): boolean;
}

/**
 * Whether the agent has the topics or keywords that are generated together with its voice. A finished agent
 * needs none.
 */
export function hasSuggestions({ agent } = editor): boolean {
  const skill = skillOf(agent);
  if (agent.onboardingComplete || platformFacts(skill)?.purpose === 'message') return true;
  const settings: Partial<Record<string, SettingFacts>> = SETTINGS[skill];
  const isMissing = (name: 'topics' | 'keywords') => settings[name]?.ask && !agent[name]?.length;
  return !isMissing('topics') && !isMissing('keywords');
}

/**
 * True when a set-up is resumed and the description has not changed. The stored voice is then still valid.
 */
const isResumed = () =>
  editor.voiceBefore !== '' &&
  !['personaName', 'personaBio', 'productDesc'].some((name) => editor.touched.has(name));

/** Throws when there is neither a new voice nor that of the company. */
export async function workOutVoice({
  again = false,
  settled,
  isOver = () => false,
}: VoiceWishes = {}): Promise<void> {
  const { agent, siteDescribedAs } = editor;
  if (siteDescribedAs !== undefined && siteDescribedAs !== textIn(agent.personaBio)) agent.scrapedSite = null;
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
  // The user has changed the description while the request was running, so the result is outdated.
  const isNewer = (agent.productDesc ?? '') !== productDesc;
  // In the manual set-up, the keywords for finding people are chosen on the next step, together with the
  // ideal customer.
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

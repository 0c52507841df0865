// Describes the user's company: reads its site, and generates the voice in which it writes and its ideal
// customer. At that time no model has been chosen for the agent, so the account's backend decides which one
// to use.

import {
  type AnswerOf,
  type Handlers,
  messageOf,
  type PayloadOf,
  type VoiceProfile,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { Llm, LlmCallConfig } from '../llm/llm.ts';
import type { Prompt } from '../prompts/prompts.ts';
import { buildIcpPrompts, readIcpProfile } from './ideal-customer.ts';
import type { ScrapeSite } from './site.ts';
import { buildVoiceProfilePrompts, parseVoiceProfileResponse, type VoiceInput } from './voice-prompt.ts';

export { PRACTICAL_FACTS } from './form.ts';
export { attributesOf, lowered, plain, readableText, readMarkup, visibleText } from './markup.ts';
export {
  isMissing,
  mostTelling,
  pathsBut,
  pathsTo,
  readPageWords,
  statusOf,
} from './page-words.ts';
export { fetchStrangersPage, linkTarget, readStrangersSite } from './plain-read.ts';
export { awaitsProfile, forAudience, profileAfter, refreshIcpInBackground } from './refresh.ts';
export { createSiteReader, type ScrapeSite } from './site.ts';

export interface CompanyWriter {
  /** Throws a message for the user when no profile could be written. */
  generateVoiceProfile(input: VoiceInput): Promise<VoiceProfile>;
  /** The profile of the ideal customer, from the product's site and the user's notes. Never throws. */
  generateIcpProfile(wishes: PayloadOf<'generate-icp-profile'>): Promise<AnswerOf<'generate-icp-profile'>>;
  handlers: Handlers;
}

const ATTEMPTS = 2;

export function createCompanyWriter(
  { session }: Pick<Host, 'session'>,
  { llm, scrapeSite }: { llm: Llm; scrapeSite: ScrapeSite },
): CompanyWriter {
  async function personaSettings(token: string): Promise<LlmCallConfig> {
    const settings = await session.apiGet<LlmCallConfig & { ok?: boolean; error?: string }>(
      '/config/persona-key',
      token,
    );
    if (settings.ok === false) throw new Error(settings.error || 'No language model is available right now.');
    return settings.provider === 'claude'
      ? { ...settings, model: 'claude-sonnet-4-6', maxTokens: 4_000, timeoutMs: 60_000 }
      : settings;
  }

  /** Asks the model, and once more if its answer is unusable. */
  async function ask<T>(
    { system, user }: Prompt,
    settings: LlmCallConfig,
    read: (answer: string) => T,
  ): Promise<T> {
    for (let attempt = 1; ; attempt++) {
      try {
        const messages = [
          { role: 'system' as const, content: system },
          { role: 'user' as const, content: user },
        ];
        return read(await llm(messages, { ...settings }));
      } catch (error) {
        if (attempt === ATTEMPTS) throw error;
      }
    }
  }

  async function generateVoiceProfile(input: VoiceInput): Promise<VoiceProfile> {
    const token = session.getStoredToken();
    if (!token) throw new Error('Not authenticated');
    return ask(buildVoiceProfilePrompts(input), await personaSettings(token), (answer) => {
      const profile = parseVoiceProfileResponse(answer);
      if (!profile) throw new Error('Voice profile response could not be parsed');
      return profile;
    });
  }

  const generateIcpProfile: CompanyWriter['generateIcpProfile'] = async ({ productUrl, ...wishes }) => {
    const token = session.getStoredToken();
    if (!token) return { ok: false, error: 'Sign in required' };
    const site = await scrapeSite(productUrl);
    if (!site.ok) return { ok: false, error: `Could not read that site: ${site.error}` };
    try {
      const settings = await personaSettings(token);
      const icpProfile = await ask(buildIcpPrompts(site, wishes), settings, readIcpProfile);
      const { url, title, description } = site;
      return { ok: true, icpProfile, scrapedSite: { url, title, description } };
    } catch (error) {
      return { ok: false, error: messageOf(error) || 'ICP generation failed' };
    }
  };

  return {
    generateVoiceProfile,
    generateIcpProfile,
    handlers: {
      'scrape-product-site': scrapeSite,
      'generate-persona': generateVoiceProfile,
      'generate-icp-profile': generateIcpProfile,
    },
  };
}

// Checks for what Instagram users report as spam: long first messages, and links without a request.

import type { MessageActionType } from '../../../shared/shared.ts';

const LINK = /https?:\/\/|www\.|(?:[a-z\d-]+\.)+(?:com|ai|io|co|net|org)\b/i;
const ASKS_FOR_LINK = /\b(?:link|url|website|where can i|send me)\b/i;

export const INSTAGRAM_CHARS = 600;
const WORDS = 80;

interface InstagramRules {
  maxChars?: unknown;
  maxWords?: unknown;
  actionType?: MessageActionType;
  relationshipSnapshot?: Record<string, unknown> | null;
  productUrl?: string;
}

/** Why a text cannot be saved; empty when it can. The main process checks this again. */
export function instagramDraftError(value: string, rules: InstagramRules = {}): string {
  const { actionType, relationshipSnapshot, productUrl = '' } = rules;
  const text = value.trim();
  const maxChars = positive(rules.maxChars, INSTAGRAM_CHARS);
  const maxWords = positive(rules.maxWords, WORDS);
  if (!text) return 'Enter a message to save.';
  if (text.length > maxChars) return `Trim ${text.length - maxChars} characters to save.`;
  if (text.split(/\s+/).length > maxWords) return `Trim this message to ${maxWords} words to save.`;
  if (!LINK.test(text)) return '';

  if (actionType !== 'dm_reply') return 'Instagram first messages cannot include a URL.';
  if (!ASKS_FOR_LINK.test(String(relationshipSnapshot?.latestInboundText ?? ''))) {
    return 'Only include a URL when the prospect explicitly requested it.';
  }
  const url = productUrl.trim();
  if (!url || !text.includes(url)) return 'Use only the product URL configured for this agent.';
  // A function, since the text may contain replacement patterns such as "$&".
  return LINK.test(text.replace(url, () => '')) ? 'Include only the requested product URL, once.' : '';
}

export function positive(value: unknown, fallback: number): number {
  const number = Number(value);
  return number > 0 ? number : fallback;
}

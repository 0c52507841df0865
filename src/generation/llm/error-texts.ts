// Error texts for the user's own providers. The user sees them unchanged, in the activity log and next to the
// connection tests.

import { MINUTE } from '../../shared/shared.ts';

/** A provider's `name` in `AI_PROVIDERS`. */
export type Service = string;

export interface ErrorTexts {
  /** The service answered with an error. */
  refused(service: Service, status: number, message: string): string;
  /** The answer is not JSON, or not the expected JSON. */
  unreadable(service: Service, status: number, answer: string): string;
  /** Claude's answer contains no text. */
  noText(stopReason: string, answer: string): string;
  timeout(service: Service): string;
}

/** The error for a slow model on the user's own computer, with advice. */
export const tooSlow = (waitedMs: number): string =>
  `The model needs longer than ${waitedMs < 2 * MINUTE ? `${waitedMs / 1000} seconds` : `${waitedMs / MINUTE} minutes`}.`;

const LONGEST_DETAIL = 1000;

const noText: ErrorTexts['noText'] = (stopReason) =>
  `Claude returned no text block (stop_reason: ${stopReason})`;

export const mainTexts: ErrorTexts = {
  refused(service, status, message) {
    if (service === 'OpenAI') return `OpenAI ${status}: ${message.slice(0, LONGEST_DETAIL)}`;
    if (service === 'Claude') return `Claude API: ${message}`;
    if (service === 'Ollama') return `Ollama error: ${message}`;
    return message;
  },
  unreadable: (service, status, answer) =>
    service === 'OpenAI'
      ? `OpenAI ${status}: ${answer.slice(0, LONGEST_DETAIL)}`
      : `${service} parse: ${answer.slice(0, 100)}`,
  noText,
  timeout: () => 'timeout',
};

export const agentTexts: ErrorTexts = {
  refused(service, status, message) {
    if (service === 'Claude') return message;
    if (service === 'Ollama') return `Ollama error: ${message}`;
    return `LLM ${status}: ${message.slice(0, LONGEST_DETAIL)}`;
  },
  unreadable: (service, status, answer) =>
    service === 'Claude' || service === 'Ollama'
      ? `${service} parse error: ${answer.slice(0, 200)}`
      : `LLM ${status}: ${answer.slice(0, LONGEST_DETAIL)}`,
  noText,
  timeout: (service) => (service === 'Claude' || service === 'Ollama' ? `${service} timeout` : 'LLM timeout'),
};

export const instagramTexts: ErrorTexts = {
  ...agentTexts,
  noText: (_stopReason, answer) => `Claude parse: ${answer.slice(0, 100)}`,
};

// The services that the agent gets, and its settings as a run reads them.

import type { EmailStore, ListDrains, StoredCampaign } from '../../email/email.ts';
import type { OnDemandWork, RunOptions } from '../../engine/engine.ts';
import { fetchStrangersPage, type LlmChat, type WebSearch } from '../../generation/generation.ts';
import {
  type Agent,
  type ContextPersona,
  type EmailOutreachConfig,
  readSettings,
} from '../../shared/shared.ts';
import type { ResearchContext } from './candidate.ts';
import { type EmailPeople, emailPeople } from './email-people.ts';
import { kind } from './state.ts';

type Integrations = Pick<EmailOutreachConfig, 'enrichment' | 'enrichmentDailyCap' | 'linkedinResearch'>;

export interface EmailAgentServices {
  chat: LlmChat;
  emails: EmailStore;
  search: WebSearch;
  /** Loads web pages, but nothing from the user's own network. */
  httpsGetText?: ResearchContext['httpsGetText'];
  /** The user's accounts with services that look up addresses. Absent when there are none. */
  integrations?(): Integrations;
  /** Work on whole lists that the user has asked for. */
  listDrains: ListDrains;
  /** Cancels everything that the campaign has planned, so that no more of its e-mails are sent. */
  stopCampaign(campaignId: string): void;
  /** See `Host`. */
  hasNetwork(): Promise<boolean>;
}

export type EmailWork = OnDemandWork<EmailOutreachConfig> &
  EmailAgentServices & {
    kind: typeof kind;
    people: EmailPeople;
  };

/** `persona` and `config` are those of the campaign. */
export type CampaignWork = EmailWork & { campaign: StoredCampaign };

export const LIMITS = {
  dailyDraftGoal: 10,
  prospectsPerCycle: 3,
  minFitScore: 45,
  maxPagesPerCycle: 20,
  maxPagesPerDay: 60,
  maxPerDomain: 2,
  domainCooldownDays: 30,
  bodyMaxWords: 120,
  subjectMaxWords: 7,
  candidateCap: 8,
  followUpsPerCycle: 5,
  followUpsTried: 15,
  /**
   * After this many calls in a row without an answer, the model counts as unavailable, and the cause is not
   * the single e-mail.
   */
  modelSilences: 2,
  followUpTriesTold: 3,
} as const;

export function settings(
  { integrations }: Pick<EmailAgentServices, 'integrations'>,
  agent: Agent,
  { force = false, prospectsOverride, campaignId }: RunOptions = {},
): { persona: Partial<ContextPersona>; config: EmailOutreachConfig } {
  const { persona, config } = readSettings('email-outreach', agent);
  return {
    persona,
    config: {
      ...config,
      agentId: agent.id,
      force,
      prospectsOverride,
      forceCampaignId: campaignId,
      linkedinResearch: false,
      ...integrations?.(),
    },
  };
}

export function completed(work: OnDemandWork<EmailOutreachConfig>, services: EmailAgentServices): EmailWork {
  return { ...work, ...services, kind, people: emailPeople(services.emails, work.agentId) };
}

/**
 * `unanswered` is called for every site or service that did not answer. Once the run is over, nothing more is
 * asked, and unfinished look-ups are not remembered.
 */
export function researchContext(work: EmailWork, unanswered: ResearchContext['unanswered']): ResearchContext {
  const { config, chat, emit, search, emails } = work;
  const read =
    work.httpsGetText ?? ((url, headers, redirects) => fetchStrangersPage(url, { headers, redirects }));
  let wasCut = false;
  const isOver = () => {
    wasCut ||= config.shouldStop?.() === true;
    return wasCut;
  };
  const unlessOver =
    <Question extends unknown[]>(ask: (...question: Question) => Promise<string>) =>
    async (...question: Question) => {
      if (isOver()) throw new Error('This run is over.');
      return ask(...question);
    };
  return {
    config,
    chat: unlessOver(chat),
    emit,
    search: { ...search, ask: (query, max) => search.ask(query, max, isOver) },
    cacheGet: emails.cacheGet,
    cacheSet(key, value) {
      if (!wasCut) emails.cacheSet(key, value);
    },
    httpsGetText: unlessOver(readOnce(read)),
    hasNetwork: work.hasNetwork,
    unanswered,
  };
}

/**
 * Several functions read the same pages of a site. Each page is loaded once, so that they wait only once for
 * a page that does not load.
 */
function readOnce(read: ResearchContext['httpsGetText']): ResearchContext['httpsGetText'] {
  const pages = new Map<string, Promise<string>>();
  return (url, headers, redirects) => {
    if (headers) return read(url, headers, redirects);
    const page = pages.get(url) ?? read(url, headers, redirects);
    pages.set(url, page);
    return page;
  };
}

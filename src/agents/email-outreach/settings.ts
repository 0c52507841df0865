// What the agent is given, and its settings as a run reads them.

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
  /** Reads pages of strangers, and never anything in the user's own network. */
  httpsGetText?: ResearchContext['httpsGetText'];
  /** The user's accounts with services that know addresses. Absent: there are none. */
  integrations?(): Integrations;
  /** Lists that are worked through because the user asked for it. */
  listDrains: ListDrains;
  /** Ends what the campaign has under way; nothing more of it leaves. */
  stopCampaign(campaignId: string): void;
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
  /** After so many silences in a row the model is away, and no single e-mail is to blame. */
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
 * `unanswered` hears of everything that did not answer. Once the run is over nothing more is asked, and a
 * look that was cut short is not remembered.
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
    search: { ...search, ask: (query, most) => search.ask(query, most, isOver) },
    cacheGet: emails.cacheGet,
    cacheSet(key, value) {
      if (!wasCut) emails.cacheSet(key, value);
    },
    httpsGetText: unlessOver(readOnce(read)),
    unanswered,
  };
}

/** Several readers look at the same pages of a site, and none waits again for one that does not come. */
function readOnce(read: ResearchContext['httpsGetText']): ResearchContext['httpsGetText'] {
  const pages = new Map<string, Promise<string>>();
  return (url, headers, redirects) => {
    if (headers) return read(url, headers, redirects);
    const page = pages.get(url) ?? read(url, headers, redirects);
    pages.set(url, page);
    return page;
  };
}

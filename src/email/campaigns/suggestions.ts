// Suggestions of a model for a new campaign: where to look for people, and templates for its e-mails. Nothing
// is stored here.

import type { BuildAgentContext } from '../../engine/engine.ts';
import { type LlmCallConfig, type LlmChat, readJsonObject } from '../../generation/generation.ts';
import {
  type Agent,
  answerTo,
  DISCOVERY_SOURCE_IDS,
  EMAIL_SOURCES,
  type EmailSource,
  type EmailTemplate,
  type Handlers,
  type IpcResult,
  logFailure,
  type OnboardingConfig,
  type ResearchPlan,
  readSettings,
  textIn,
} from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { type Customer, customerText } from './customer-text.ts';

/**
 * Answers two requests by asking a model: one for e-mail templates, one for a research plan. Both
 * turn a profile into a subject, put it into a user message beside a fixed system prompt, and keep
 * only the usable parts of the JSON that comes back. A failed call counts as an empty answer. The
 * templates request then reports an error, while the plan request falls back to a fixed plan.
 */
export interface SuggestingServices {
  chat: LlmChat;
  buildAgentContext: BuildAgentContext;
}

/** What the campaign's e-mails are about, and the model to ask. */
interface Subject {
  customer: Customer;
  business: { name: string; bio: string; productDesc?: string };
  /**
   * The goal from the profile's settings. It may be empty, so each user message has its own
   * fallback text.
   */
  goal: string;
  /**
   * Decides whether two or three templates are asked for.
   */
  hasLocalSearches: boolean;
  model: LlmCallConfig;
}

/** Room for three templates. */
const LONGEST_ANSWER = 1_200;
const MAX_TEMPLATES = 3;
/**
 * The prompt asks for at most this many as well, but a model may give more, so the plan is cut to
 * it.
 */
const MAX_SEARCHES = 4;

export function suggestionRequests(host: Host, { chat, buildAgentContext }: SuggestingServices): Handlers {
  // Works for a profile that is not stored yet, since it reads everything from the object it is
  // given.
  function subjectOf(agent: Agent): Subject {
    const { persona, config } = buildAgentContext(agent, { force: true });
    const { config: customer } = readSettings('email-outreach', agent);
    return {
      customer,
      business: { name: persona.name, bio: persona.bio, productDesc: agent.productDesc },
      goal: customer.messageGoal,
      hasLocalSearches: customer.localSearchQueries.length > 0,
      model: config,
    };
  }

  /** The object in the model's answer; empty when the model failed or gave none. */
  async function ask(system: string, user: string, { model }: Subject) {
    const messages = [
      { role: 'system' as const, content: system },
      { role: 'user' as const, content: user },
    ];
    // The await has to stay inside the try, or a rejected call would pass by the catch. Callers
    // can take fields from the result without a check, because it is an object in each case.
    try {
      return readJsonObject(await chat(messages, model, { maxTokens: LONGEST_ANSWER })) ?? {};
    } catch (error) {
      logFailure('a suggestion for a campaign', error);
      return {};
    }
  }

  async function generateTemplates(ob: OnboardingConfig): Promise<IpcResult<{ templates: EmailTemplate[] }>> {
    const stored = ob.agentId ? findAgent(host.store, ob.agentId) : undefined;
    // The order matters: values from the form replace stored ones, even when they are present but
    // undefined, and the id and platform come last so that neither side can change them. A profile
    // without an id becomes 'trial'.
    const agent = { ...stored, ...ob, id: ob.agentId ?? 'trial', platform: 'email-outreach' } as Agent;
    const subject = subjectOf(agent);
    const { customer, business, goal } = subject;
    const user = `${customerText(customer)}
Sender: ${business.name} — ${business.bio}
Goal: ${goal || 'start conversations'}`;
    const { templates } = await ask(templatesPrompt(subject.hasLocalSearches), user, subject);
    // Filtered before it is cut, so unusable entries take no places: of five entries with two bad
    // ones in front, the last three remain.
    const usable = (Array.isArray(templates) ? templates : []).filter(isTemplate).slice(0, MAX_TEMPLATES);
    // One usable template is enough for success, even if more were asked for.
    return usable.length > 0
      ? { ok: true, templates: usable }
      : { ok: false, error: 'Could not generate templates. Check your AI settings.' };
  }

  async function recommendPlan(
    agentId: string,
    campaignGoal: string,
  ): Promise<IpcResult<{ plan: ResearchPlan }>> {
    const agent = findAgent(host.store, agentId);
    // Also refuses an unknown id, as a missing profile has no platform.
    if (agent?.platform !== 'email-outreach') return { ok: false, error: 'Outreach agent not found' };
    const subject = subjectOf(agent);
    const { customer, business, goal } = subject;
    // The goal in the request goes before the one in the profile. The product description replaces
    // the bio here, while the templates request sends the bio alone.
    const user = `${customerText(customer)}
Business: ${business.name} — ${business.productDesc || business.bio}
Campaign goal: ${campaignGoal || goal || 'start qualified conversations'}`;
    // Both a failed call and an answer without a known source end in the usual plan, so the caller
    // still gets ok: true.
    const plan = readPlan(await ask(PLAN_PROMPT, user, subject)) ?? USUAL_PLAN;
    host.trackEvent('outreach_research_plan_recommended', {
      agent_id: agentId,
      source_count: plan.sources.length,
    });
    return { ok: true, plan };
  }

  return {
    'email-generate-templates': (ob) => answerTo(generateTemplates(ob)),
    'email-recommend-research-plan': ({ agentId, campaignGoal }) =>
      answerTo(recommendPlan(agentId, campaignGoal)),
  };
}

/**
 * A null entry is read as an empty object, since destructuring null would throw. The subject hint
 * is not checked, so a template may lack it.
 */
const isTemplate = (value: unknown): value is EmailTemplate => {
  const { name, skeleton } = (value ?? {}) as Partial<EmailTemplate>;
  return Boolean(textIn(name) && textIn(skeleton));
};

/** The plan in the model's answer; undefined when it names no source. */
function readPlan(answer: Record<string, unknown>): ResearchPlan | undefined {
  // The filter drops null entries and plain strings, which have no known id, before the map takes
  // them apart.
  const sources = (Array.isArray(answer.sources) ? answer.sources : [])
    .filter((source) => DISCOVERY_SOURCE_IDS.includes(source?.id))
    .map(({ id, reason }: { id: EmailSource; reason: unknown }) => ({ id, reason: textIn(reason) }));
  // Without a source the whole answer is given up, including its summary and searches.
  if (sources.length === 0) return undefined;
  const searches = Array.isArray(answer.localSearchQueries) ? answer.localSearchQueries : [];
  // Of sources with the same id the first stays, with its reason: for ids A, B, A the third is
  // found at index 0, not 2, and goes. Empty searches are removed before the cut to four.
  return {
    summary: textIn(answer.summary),
    sources: sources.filter(({ id }, index) => sources.findIndex((other) => other.id === id) === index),
    localSearchQueries: searches.map(textIn).filter(Boolean).slice(0, MAX_SEARCHES),
    contactStrategy: textIn(answer.contactStrategy) || USUAL_PLAN.contactStrategy,
  };
}

/**
 * Used when the model gives no plan. Has no description of the audience, since the campaign would keep that
 * for good.
 */
const USUAL_PLAN: ResearchPlan = {
  summary: '',
  sources: [
    {
      id: 'google-local',
      reason: 'Find operating small businesses, then inspect each company website.',
    },
  ],
  localSearchQueries: [],
  contactStrategy:
    'Prefer a named owner or decision-maker and a personal work email; keep phone numbers when email is unavailable.',
};

/**
 * Double braces without a dollar sign are plain text in a template literal, so the placeholders
 * reach the model as written.
 */
const templatesPrompt = (
  isLocal: boolean,
) => `You write reusable cold-email templates for a small business owner.
Reply ONLY with JSON, no markdown: {"templates": [{"name": "<short name>", "subjectHint": "<what the subject should do>", "skeleton": "<email body with {{firstName}}, {{company}}, {{observation}}, {{cta}} placeholders>"}]}
Produce ${isLocal ? 3 : 2} distinct templates: (1) a warm cold-intro, (2) a value-first nudge${isLocal ? ', (3) a local-business flavor (neighborly, references their local presence)' : ''}.
Each skeleton: under 110 words, 3 short paragraphs, plain text, no signature/unsubscribe (added automatically), no spam-trigger phrasing.
{{observation}} stands for a whole sentence about the reader's own business, and comes right after the greeting. Nothing around it may sound like a template: no "I came across", no "businesses like yours", no "I hope this finds you well", no "quick question".`;

/**
 * The ids offered here come from the same list that the plan reader accepts, so a source added to
 * that list is both offered and recognised.
 */
const PLAN_PROMPT = `Plan prospect research for a cold-email campaign. Return only JSON: {"summary": "one precise sentence describing this campaign's target companies and decision-makers", "sources": [{"id": "${DISCOVERY_SOURCE_IDS.join('|')}", "reason": "why this source fits"}], "localSearchQueries": ["category in location"], "contactStrategy": "one sentence"}
Use only sources that fit. ${Object.values(EMAIL_SOURCES)
  .map(({ suits }) => suits)
  .join(
    ' ',
  )} For every source, the agent visits each company website, collects public phone/contact details, looks for the owner or decision-maker, and tries personal work-email patterns before any generic inbox, unless the contact-quality rules forbid guesses. Include 1-4 localSearchQueries only when Google Local fits.`;

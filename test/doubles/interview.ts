// An example company: its web site, and the model's answers while an agent for it is built with AI. For the
// sandbox, and for tests that start with the address of a product.

import type { ModelRequest } from './llm.ts';
import type { Site } from './sites.ts';

/**
 * The ending .example is reserved for examples, so this name cannot belong to a real site.
 */
export const NORTHWIND = 'northwind.example';

/**
 * Only the root has a page. Other paths return undefined.
 */
export const northwindSite: Site = ({ url }) =>
  url.pathname === '/'
    ? `<!doctype html><title>Northwind | Invoices that get paid</title>
      <meta name="description" content="Northwind tells freelancers which invoices will be late, and asks for the money politely.">
      <h1>Know which invoice will be late</h1>
      <p>Connect your books. Northwind reads how each client has paid so far, names the invoices that are going to be
      late, and writes the reminder that you do not like to write. Made by a designer who waited for most of hers.</p>
      <h2>Reminders that keep the client</h2><p>Plain words, at the right hour, in your name.</p>
      <h2>From 9 dollars a month</h2><p>The first three invoices cost nothing.</p>`
    : undefined;

/**
 * What the interview ends with. It is exported, so that a test can compare a saved agent with it.
 * Of the subreddits, one is written with "r/" and two without, so whoever reads the configuration
 * meets both spellings.
 */
export const DRAFT = {
  personaName: 'Maya for Northwind',
  personaBio: 'Runs Northwind. Was a freelance designer for nine years and waited for most of the invoices.',
  productDesc: 'Northwind tells freelancers which invoices will be late, and asks for the money politely.',
  platform: 'reddit-reply',
  redditUsername: 'u/maya_builds',
  subreddits: ['r/freelance', 'SaaS', 'smallbusiness'],
  replyTone: 'helpful',
  brandMentionMode: 'relevant',
  postFreqHrs: 2,
  approvalMode: 'manual',
};

/** Settings that only other kinds of agents need. */
const ELSEWHERE = {
  twitterHandle: 'maya_builds',
  threadsHandle: 'maya_builds',
  instagramHandle: 'maya_builds',
  linkedinHandle: 'maya-brandt',
  facebookHandle: 'Maya Builds',
  icpDescription: 'Freelance designers and developers who invoice businesses, and wait for the money.',
  dmKeywords: ['late invoice', 'payment reminder', 'net 60'],
  hashtags: ['freelance', 'freelancedesigner', 'invoicing'],
};

/**
 * The voice coach's answer, sent as JSON. The persona is a single string whose three parts are
 * separated by line breaks. The description is taken from DRAFT, so the two cannot drift apart.
 */
const VOICE = {
  persona:
    'VOICE: plain words, short sentences, a little dry.\nSHE SAYS: "ask for the payment run, not for the payment".\nNEVER: hype, exclamation marks, advice that she has not tried.',
  productDesc: DRAFT.productDesc,
  topics: ['late invoices', 'clients who argue', 'pricing as a freelancer'],
  keywords: ['late invoice', 'client', 'customers', 'payment terms'],
};

/**
 * The outreach strategist's answer, sent as JSON. The same object serves both wordings of that
 * prompt. Its productSummary repeats DRAFT.productDesc as a text of its own, so a change to one
 * has to be made in the other as well.
 */
const CUSTOMERS = {
  expandedDescription:
    'Freelance designers, writers and developers in their first ten years, alone or in studios of up to four. They invoice businesses that pay in 30 to 90 days, and lose evenings to reminders that they do not like to write.',
  searchKeywords: ['late invoice', 'client will not pay', 'net 60', 'payment reminder', 'unpaid invoice'],
  peopleSearchQueries: ['freelance designer', 'studio owner', 'freelance developer'],
  linkedinTitleQueries: ['freelance designer', 'studio founder', 'owner'],
  positiveSignals: ['complains about late payers', 'works alone or with a few', 'asks for invoicing tools'],
  negativeSignals: ['agency with a finance team', 'recruiter', 'sells invoicing software'],
  examplePersonas: ['A designer in Lisbon whose biggest client moved to net 60'],
  productSummary: 'Northwind tells freelancers which invoices will be late, and asks for the money politely.',
};

/** Undefined for questions that are not part of the interview. */
export function answerInterview({ system, user, body }: ModelRequest): string | undefined {
  // The question is recognised by how the system prompt begins. If the application words one of
  // these openings differently, its request falls through to undefined, so prompts and tests here
  // have to change together.
  if (system.startsWith('You are a voice coach')) return JSON.stringify(VOICE);
  if (/^You are an expert (Instagram )?outreach strategist/.test(system)) return JSON.stringify(CUSTOMERS);
  if (system.startsWith("You are Tarvo AI's agent-editor")) {
    // The sentence is for the reader, and the JSON between the tags is the change itself. Both
    // travel in one string, here as in the answers with QUICK_REPLIES and AGENT_CONFIG.
    return `Done, three a day.\n<AGENT_PATCH>{"commentLimitPerDay": 3}</AGENT_PATCH>`;
  }
  if (!system.startsWith("You are Tarvo AI's onboarding assistant")) return undefined;
  const messages: { role: string }[] = body.messages ?? [];
  // No state is kept between calls: the step of the interview follows from the number of user
  // messages sent along. The same conversation therefore gets the same answer again, and several
  // interviews can run side by side.
  const answers = messages.filter(({ role }) => role === 'user').length;
  // Checked before the count, so a request with this wording gets the greeting however many
  // messages come with it.
  if (/Start the onboarding chat/.test(user)) {
    return `Hi! Northwind tells freelancers which invoices will be late. What is your username there?<QUICK_REPLIES>["u/maya_builds", "I'd rather type it"]</QUICK_REPLIES>`;
  }
  // One user message leads to the subreddits, two lead to the question about naming the product.
  // Any other count, 0 included, reaches the finished configuration at the end.
  if (answers === 1) {
    return `I'd watch **r/freelance**, **r/SaaS** and **r/smallbusiness**. Does that fit?<QUICK_REPLIES>["Yes, that's right", "Add more subreddits"]</QUICK_REPLIES>`;
  }
  if (answers === 2) {
    return `Should replies name Northwind? I'd do it only where somebody asks for such a tool.<QUICK_REPLIES>["Only when relevant", "Never"]</QUICK_REPLIES>`;
  }
  // DRAFT is spread last and would win if both objects had the same key. At present they share
  // none, so the configuration holds all fields of both, including handles for platforms other
  // than the one in DRAFT.
  return `Here's what I'd suggest — review on the next step.\n<AGENT_CONFIG>${JSON.stringify({ ...ELSEWHERE, ...DRAFT })}</AGENT_CONFIG>`;
}

// What the model makes of the company's site, and of its e-mail campaigns.

import type { ModelRequest } from '../../test/doubles/llm.ts';

/** Undefined for questions that are answered elsewhere. */
export function answerForCampaigns({ system, user }: ModelRequest): string | undefined {
  if (system.startsWith('You create a reusable Business Profile')) {
    return `<OUTREACH_PROFILE>${JSON.stringify(PROFILE)}</OUTREACH_PROFILE>`;
  }
  if (system.startsWith('Plan prospect research')) return JSON.stringify(PLAN);
  if (system.startsWith('You are preparing a campaign brief')) return BRIEF;
  if (!system.startsWith('You edit one Tarvo AI e-mail outreach campaign')) return undefined;
  const days = Number(/(\d+) days?/.exec(user)?.[1] ?? 0);
  if (days === 0) {
    return 'Gladly. After how many days shall the first follow-up go out?<QUICK_REPLIES>["After 5 days", "After 2 days"]</QUICK_REPLIES>';
  }
  const steps = [
    { waitDays: 0, promptHint: 'initial cold email' },
    { waitDays: days, promptHint: 'ask how many of their invoices are open right now' },
  ];
  return `Two e-mails then, and the second one waits ${days} days.\n<CAMPAIGN_PATCH>${JSON.stringify({ steps })}</CAMPAIGN_PATCH>`;
}

const BRIEF = `- For freelancers and small studios that wait for the money of their clients.
- Northwind tells which invoices will be late, and writes the reminder.
- The ask: try it with one invoice that is open today. The first three cost nothing.`;

const PROFILE = {
  businessName: 'Northwind',
  businessDescription:
    'Northwind tells freelancers and small studios which invoices will be late, and asks for the money politely. It reads from their books how each client has paid so far.',
  proofPoints: 'Made by a designer who waited for most of her invoices.',
  offer: 'The first three invoices cost nothing.',
  voiceProfile: 'Plain words. Short sentences. One question an e-mail. No hype.',
  emailTone: 'warm and direct',
  contactQualityRules: 'Write to the owner by name, at an address that the company publishes.',
  allowRoleAddresses: false,
};

const PLAN = {
  summary: 'Owners of design studios with two to ten people who send their invoices themselves.',
  sources: [
    { id: 'google-local', reason: 'Studios are listed by city, with their site and who owns them.' },
    { id: 'product-hunt', reason: 'Studios that launch tools of their own write about late clients.' },
  ],
  localSearchQueries: ['design studios in Augsburg', 'design studios in Kempten'],
  contactStrategy: 'Look for the owner on the imprint, then for an address with a name.',
};

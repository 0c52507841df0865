// Runs the e-mail agent with its database, stand-ins for web sites, and a model whose answers the test
// defines. Test files must mock the name servers: `vi.mock('node:dns/promises', () =>
// import('../../doubles/name-servers.ts'))`.

import { createEmailOutreach } from '../../../src/agents/email-outreach/email-outreach.ts';
import { completed, type EmailAgentServices } from '../../../src/agents/email-outreach/settings.ts';
import type { RunOptions } from '../../../src/engine/engine.ts';
import type { SearchResult } from '../../../src/generation/generation.ts';
import type { Agent } from '../../../src/shared/shared.ts';
import { temporaryEmails } from '../../email/store/temporary.ts';
import { type ModelAnswer, putToWork } from '../at-work.ts';

export const profile: Agent = {
  id: 'a',
  platform: 'email-outreach',
  personaName: 'Nora Quist',
  personaBio: 'runs Slotkeeper from a desk above her brother’s barber shop; dry, direct, never salesy',
  productDesc:
    'Slotkeeper sends customers a text message before their appointment and lets them confirm, move or cancel it with one tap. A freed slot is offered to the waiting list by itself. Works beside a paper diary or any calendar. 19 a month.',
  icpDescription: 'Small businesses that live by appointments.',
  onboardingComplete: true,
  discoverySources: ['hacker-news'],
};

export type Question = 'keep' | 'score' | 'own' | 'write' | 'who' | 'rules' | 'columns';

/** The model says that every address on the site belongs to the business, and that this person runs it. */
export const ownedBy = (name: string | null) => (prompt: string) =>
  JSON.stringify({
    name,
    role: name && 'owner',
    addresses: Array.from(prompt.matchAll(/^(\d+)\. \S+@/gm), ([, number]) => ({
      number: Number(number),
      whose: 'own',
    })),
  });

export const LETTER = JSON.stringify({
  subject: 'Your waiting list',
  body: 'Hi there,\n\nSeven months of waiting list, and empty chairs beside it.\n\nI make reminders that offer a freed slot to the next in line. Who fills yours today?',
});

export function emailAgent(settings: Partial<Agent> = {}, services: Partial<EmailAgentServices> = {}) {
  const emails = services.emails ?? temporaryEmails();
  /** Pages by address. All other pages of these sites do not exist, and all other sites do not respond. */
  const web: Record<string, string | Error> = {};
  const visits: string[] = [];
  const results: SearchResult[] = [];
  let pagesOpened = 0;
  let own = {} as EmailAgentServices;
  const agent = putToWork({
    page: undefined as never,
    agent: { ...profile, ...settings },
    create({ chat }) {
      own = {
        chat,
        emails,
        search: { search: async () => results, ask: async () => results, isRefused: () => false },
        async httpsGetText(url) {
          visits.push(url);
          const { origin } = new URL(url);
          const isThere = Object.keys(web).some((one) => one.startsWith(origin));
          const page =
            web[url.split('?')[0]] ??
            (isThere ? '<title>404 Not Found</title>' : new Error('request timeout'));
          if (page instanceof Error) throw page;
          return page;
        },
        listDrains: new Map(),
        stopCampaign() {},
        hasNetwork: async () => true,
        ...services,
      };
      return createEmailOutreach(own);
    },
    answers: {
      keep: '{"keep": []}',
      score: '{"score": 80, "reasoning": "They live by appointments.", "observation": "A waiting list."}',
      own: ownedBy(null),
      write: LETTER,
      who: '{"pick": null}',
      rules: '{}',
      columns: '{}',
    } as Record<Question, ModelAnswer>,
    questionOf(prompt) {
      if (prompt.includes('"keep"')) return 'keep';
      if (prompt.includes('Score this prospect')) return 'score';
      if (prompt.includes('publishedOnly')) return 'rules';
      if (prompt.includes('"emailsAllowed"')) return 'columns';
      if (prompt.includes('"ownsDomain"')) return 'own';
      return /Write the (email|follow-up)\./.test(prompt) ? 'write' : 'who';
    },
  });
  const openPage = async () => {
    pagesOpened++;
    return undefined as never;
  };
  const work = (options: RunOptions = {}) => {
    const { config } = agent.module.settings(agent.agent, options);
    const common = agent.work();
    const { personaName: name = '', personaBio: bio = '' } = agent.agent;
    const persona = { ...common.persona, name, bio };
    return { ...common, persona, config: { ...common.config, ...config }, openPage };
  };
  return {
    ...agent,
    emails,
    web,
    visits,
    results,
    pagesOpened: () => pagesOpened,
    work,
    /** For tests of a part of a run. */
    complete: () => completed(work(), own),
    run: (options: RunOptions = {}) => agent.module.runWithoutBrowser?.(work(options)),
    drafts: () => emails.listQueue('a'),
    outcome: (key: string) => emails.wasEvaluated('a', key),
  };
}

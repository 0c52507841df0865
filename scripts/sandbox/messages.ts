// Messages that wait for review when the sandbox opens, to people whom the stand-ins of the sites know.

import { openOutreach } from '../../src/outreach/outreach.ts';
import type { Agent, DmKey } from '../../src/shared/shared.ts';
import { accountId } from '../../test/doubles/reddit/content.ts';
import { instagramFinder } from './instagram-people.ts';
import { FREELANCERS } from './people.ts';

/**
 * Defines the agents that write direct messages and fills the outreach store with drafts for two
 * of them. MESSAGES feeds addMessages, which records each person as a prospect, adds a draft,
 * queues it and sets its age, all through one open store. The agent ids in MESSAGES have to be
 * those from messageAgents, and the order of the list matters twice: for the ages and for finding
 * earlier contacts.
 */
const MINUTE = 60_000;

export function messageAgents(common: Partial<Agent>): Agent[] {
  // Also handed to instagramFinder, which adds dmKeywords and keeps these keywords. The Reddit
  // agent replaces them with its own.
  const shared = { ...common, dailyProspectGoal: 10, keywords: ['invoice', 'reminder', 'client'] };
  return [
    {
      ...shared,
      id: 'agent-x-dm',
      platform: 'twitter-dm',
      personaName: 'First hellos',
      twitterHandle: common.redditUsername,
      icpProfile: FREELANCERS,
      engageBeforeMessaging: true,
      followQualifiedProspects: true,
      schedulerOn: true,
      linkedTwitterReplyAgentId: 'agent-x-reply',
    },
    {
      ...shared,
      id: 'agent-reddit-dm',
      platform: 'reddit-dm',
      personaName: 'Hellos on Reddit',
      subreddits: ['freelance', 'smallbusiness'],
      schedulerOn: true,
      keywords: ['invoice paid', 'late clients'],
      icpProfile: FREELANCERS,
      icpDescription: 'Freelancers and small studios who wait for the money of their clients.',
    },
    instagramFinder(shared),
  ];
}

export function addMessages(userDataDir: string): void {
  const outreach = openOutreach(userDataDir);
  for (const [index, { agentId, platform, handle, displayName, score, ...rest }] of MESSAGES.entries()) {
    const { why, about, draft, approved } = rest;
    // Spreading false adds no field, so t2_id exists for people on Reddit only.
    const profile = { bio: about, ...(platform === 'reddit-dm' && { t2_id: accountId(handle) }) };
    outreach.upsertProspect({ handle, platform, agentId, displayName, profile, score, scoreReasoning: why });
    // The handle practical_pia is listed twice: the Reddit message is stored first, so it can be
    // found when the one on X is reached. With the two swapped, the warning could name the wrong
    // agent, as agentName is fixed.
    const earlier = outreach.findCrossAgentContact(handle, agentId, platform);
    const crossAgentWarning = earlier && {
      agentId: earlier.agent_id,
      agentName: 'Hellos on Reddit',
      text: earlier.draft,
      status: earlier.status,
      sentAt: earlier.sent_at,
    };
    // The id is needed below, for the approval and for the date.
    const id = outreach.insertDraft({ agentId, handle, draft, platform, crossAgentWarning });
    outreach.markEvaluated(agentId, handle, 'queued', score, platform);
    if (approved) outreach.setReviewed([id], 'approved');
    // Messages are 23 minutes apart, counted back from now: of five, the first is 115 minutes old
    // and the last 23, so none lies in the future.
    const at = new Date(Date.now() - (MESSAGES.length - index) * 23 * MINUTE).toISOString();
    // insertDraft is given no time, so the row is changed directly once its id is known.
    outreach.getDb().run('UPDATE messages SET created_at = ? WHERE id = ?', at, id);
  }
  outreach.close();
}

/**
 * The field about is stored as the bio, and why as the reasoning for the score. approved is either
 * true or left out, and without it setReviewed is not called.
 */
interface Drafted {
  agentId: string;
  platform: DmKey;
  handle: string;
  displayName?: string;
  score: number;
  why: string;
  about: string;
  draft: string;
  approved?: true;
}

/**
 * Ties a message to its agent; as const keeps the platform a literal type, so that it fits DmKey.
 */
const onX = { agentId: 'agent-x-dm', platform: 'twitter-dm' } as const;
const onReddit = { agentId: 'agent-reddit-dm', platform: 'reddit-dm' } as const;

/** Oldest first. */
const MESSAGES: Drafted[] = [
  {
    ...onReddit,
    handle: 'practical_pia',
    score: 71,
    approved: true,
    why: 'Runs a studio of three and answers questions about money.',
    about: 'Product design for clinics. Likes short meetings.',
    draft:
      'Hi Pia, "you need ten people and not ten thousand" has been on my wall since this morning. How many of your ten pay late?',
  },
  {
    ...onX,
    handle: 'freelance_finn',
    displayName: 'Finn',
    score: 88,
    approved: true,
    why: 'Asked today whether to remind clients on the day an invoice is due.',
    about: 'Freelance illustrator. Draws animals that look at you.',
    draft:
      'Hi Finn, I waited a week for nine years, and it taught my clients that a week is fine. Do you write the reminders yourself?',
  },
  {
    ...onReddit,
    handle: 'bootstrapped_bea',
    score: 76,
    why: 'Support eats her whole day, and a good part of it is about invoices.',
    about: 'Solo founder with 120 customers.',
    draft:
      'Hi Bea, of your five questions, is one "where is my invoice"? Half of our mail was, until one sentence stood next to the button.',
  },
  {
    ...onX,
    handle: 'practical_pia',
    displayName: 'Pia Lund',
    score: 92,
    why: 'A client paid her after 94 days, and she wrote about it.',
    about: 'Product design for clinics. Framed a bank statement once.',
    draft: 'Hi Pia, 94 days! Did the client ever say why? I collect these stories, and I build against them.',
  },
  {
    ...onX,
    handle: 'nadia_builds',
    displayName: 'Nadia Orlow',
    score: 86,
    why: 'Answers the mail of 80 driving schools alone, and has just raised her prices by name.',
    about: 'Software for driving schools. Former instructor, still brakes for ducks.',
    draft:
      'Hi Nadia, writing to every customer by name is brave, and it worked. What do the schools ask most? Half of our mail was one missing sentence on the invoice.',
  },
];

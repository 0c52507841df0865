// Changing a campaign in a conversation. The model proposes changes; nothing is stored until the user accepts
// them.

import {
  BROKEN_PROPOSAL,
  CONVERSATION_MS,
  type Llm,
  nonEmptyAnswer,
  readBlock,
  readQuickReplies,
  turnsOf,
} from '../../generation/generation.ts';
import {
  answerTo,
  type CampaignPatch,
  EMAIL_TONE,
  type Handlers,
  HOSTED,
  type IpcResult,
  isRecord,
  orRefusal,
  type PayloadOf,
  RESEARCH_SCHEDULE,
  SEND_WINDOW,
} from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { EmailStore, StoredCampaign } from '../store/store.ts';
import { NOT_FOUND, ownedCampaign } from './owned-campaign.ts';
import { readCampaignPatch, refusalOf, settingsWith } from './patch.ts';
import { stepsOf } from './saving.ts';

export interface EditingServices {
  db: EmailStore;
  llm: Llm;
}

/**
 * patch holds only fields that passed the checks in read, and is null when none did.
 */
type Turn = { reply: string; patch: Record<string, unknown> | null; quickReplies: string[] };

/**
 * Handed to the model as maxTokens, so it counts tokens and not characters.
 */
const LONGEST_ANSWER = 900;

export function campaignEditing(host: Host, { db, llm }: EditingServices): Handlers {
  // Asks the store at each call, so a mailbox that disappears between a proposal and its
  // acceptance is noticed.
  const hasMailbox = (id: string) => db.getAccount(id) !== null;

  async function chat(payload: PayloadOf<'email-campaign-edit-chat'>): Promise<IpcResult<Turn>> {
    // The campaign is loaded anew for each turn, and the same copy serves the prompt and the
    // checks on the answer.
    const campaign = ownedCampaign(db, payload.agentId, payload.campaignId);
    if (!campaign) return NOT_FOUND;
    const wishes = {
      provider: HOSTED,
      maxTokens: LONGEST_ANSWER,
      timeoutMs: CONVERSATION_MS,
      agentId: payload.agentId,
    };
    // The system prompt is not part of the history. It is built again and put in front each time,
    // so changes accepted earlier in the conversation show up in it.
    const answer = await llm(
      [{ role: 'system', content: systemPrompt(campaign) }, ...turnsOf(payload.history)],
      host.session.withTarvoAi(wishes, 'edit_chat'),
    );
    return { ok: true, ...read(nonEmptyAnswer(answer), campaign, hasMailbox) };
  }

  return {
    'email-campaign-edit-chat': (payload) => answerTo(chat(payload)),

    'email-apply-campaign-patch': orRefusal(({ agentId, campaignId, patch }) => {
      // The patch arrives with this request and is not remembered from the chat, so it goes
      // through all checks again before anything is written.
      const campaign = ownedCampaign(db, agentId, campaignId);
      if (!campaign) return NOT_FOUND;
      if (!isRecord(patch)) return { ok: false, error: 'Invalid campaign change' };
      // A refusal stops the whole patch. A field that merely cannot be read does not:
      // readCampaignPatch leaves it out of the changes and the others are stored.
      const error = refusalOf(patch, hasMailbox);
      if (error) return { ok: false, error };
      // The stored campaign is passed along so that a partial schedule is completed from it, and
      // so that hints and searches it already has are exempt from the limits for proposed ones.
      const { name, goal, settings, steps } = readCampaignPatch(patch, campaign).changes;
      // One transaction, so that a failure halfway does not leave new settings beside old steps,
      // or unsent emails with the former mailbox.
      db.getDb().transaction(() => {
        // The settings are written as one whole object. settingsWith lays the changes over the
        // stored ones, since the fields nobody touched would otherwise be missing from it.
        db.updateCampaign(campaignId, { name, goal, settings: settingsWith(campaign, settings) });
        // steps is set only when the patch held a list with entries. Otherwise the stored sequence
        // stays.
        if (steps) db.replaceSteps(campaignId, steps);
        if (settings.emailAccountId) db.moveUnsent(campaignId, settings.emailAccountId);
      });
      // Only the names of the fields go into the event, not the texts that the user or the model
      // wrote.
      host.trackEvent('outreach_campaign_ai_edited', {
        agent_id: agentId,
        campaign_id: campaignId,
        fields: Object.keys(patch),
      });
      host.emit('outreach-email-updated', { agentId, campaignId });
      return { ok: true, campaign: db.getCampaign(campaignId) ?? campaign };
    }),
  };
}

/**
 * Offers only changes that can be stored, and tells the user about the others, since the model believes that
 * they are made.
 */
function read(answer: string, campaign: StoredCampaign, hasMailbox: (id: string) => boolean): Turn {
  // These are the same keys that the system prompt lists as allowed, so a field added to viewOf is
  // known to both.
  const names = Object.keys(viewOf(campaign));
  const { value, rest, isBroken } = readBlock(answer, 'CAMPAIGN_PATCH', names);
  const { reply, quickReplies } = readQuickReplies(rest);
  // Without a readable block the answer is plain conversation, often a question, and only then are
  // quick replies passed on. A broken block adds a notice, so that the user does not wait for a
  // proposal.
  if (!isRecord(value)) {
    const said = [reply, isBroken && BROKEN_PROPOSAL].filter(Boolean).join('\n\n');
    return { reply: said, patch: null, quickReplies };
  }
  // Each field is tested alone, so one bad value costs only itself. refusalOf adds what reading
  // the value cannot tell, such as whether a mailbox still exists.
  const isUsable = ([name, field]: [string, unknown]) =>
    readCampaignPatch({ [name]: field }).unusable.length === 0 && !refusalOf({ [name]: field }, hasMailbox);
  const usable = Object.fromEntries(Object.entries(value).filter(isUsable));
  const unusable = Object.keys(value).filter((name) => !(name in usable));
  // The user sees the whole schedule as it would be, not only its changed part.
  const { researchSchedule } = readCampaignPatch(usable, campaign).changes.settings;
  // With 02:00 to 07:00 stored, a proposal of nothing but windowStart 03:00 is offered as the
  // whole schedule from 03:00 to 07:00.
  if (researchSchedule) usable.researchSchedule = researchSchedule;
  const leftOut = unusable.length > 0 && `Not changed, since it cannot be stored: ${unusable.join(', ')}.`;
  // When no field survived, patch is null and there is nothing to accept, but the reply still
  // names what was left out.
  return {
    reply: [reply, leftOut].filter(Boolean).join('\n\n'),
    patch: Object.keys(usable).length > 0 ? usable : null,
    quickReplies: [],
  };
}

/** The campaign as the model sees it, with the field names that it uses for its proposals. */
function viewOf(campaign: StoredCampaign) {
  // Defaults fill the gaps, so the model sees a value for every field it may change. The satisfies
  // clause stops compilation when CampaignPatch gains a field that is missing here. emailAccountId
  // is exempt, and so never appears in the prompt as an allowed field.
  const { name, goal, settings, contextSnapshot } = campaign;
  // An empty tone falls through to the snapshot's and then to EMAIL_TONE. The fields with ?? keep
  // an empty text or list as it is, because that can be the stored choice.
  return {
    name,
    goal: goal ?? '',
    audience: settings?.icpDescription ?? '',
    offer: settings?.offer ?? '',
    tone: settings?.emailTone || contextSnapshot?.defaultTone || EMAIL_TONE,
    discoverySources: settings?.discoverySources ?? [],
    localSearchQueries: settings?.localSearchQueries ?? [],
    allowRoleAddresses: settings?.allowRoleAddresses === true,
    dailyProspectQuota: settings?.dailyProspectQuota ?? 10,
    researchSchedule: settings?.researchSchedule ?? RESEARCH_SCHEDULE,
    recipientTimezone: settings?.recipientTimezone !== false,
    sendWindowStart: settings?.sendWindowStart ?? SEND_WINDOW.sendWindowStart,
    sendWindowEnd: settings?.sendWindowEnd ?? SEND_WINDOW.sendWindowEnd,
    startDate: settings?.startDate ?? null,
    steps: stepsOf(campaign),
  } satisfies Record<Exclude<keyof CampaignPatch, 'emailAccountId'>, unknown>;
}

/**
 * Today's date lets the model turn words such as "next Monday" into the YYYY-MM-DD that startDate
 * needs.
 */
const systemPrompt = (campaign: StoredCampaign, now = new Date()) => {
  const view = viewOf(campaign);
  // The numbers and formats in these rules are written out by hand. Whoever changes a limit in the
  // code that reads patches has to change it here too, or the model will propose values that are
  // then cut or left out.
  return `You edit one Tarvo AI e-mail outreach campaign through a short conversation with its user. Today is ${now.toLocaleDateString('en-US', { dateStyle: 'full' })}.

Current campaign:
${JSON.stringify(view, null, 2)}

Rules:
- When it is unclear what the user wants, ask one concise question.
- Once you understand the change, explain it briefly and emit it as <CAMPAIGN_PATCH>{"field":value}</CAMPAIGN_PATCH> with only the fields that change.
- Allowed fields only: ${Object.keys(view).join(', ')}.
- audience says who is looked for, and who is passed over: name both. discoverySources and localSearchQueries say where ("category in place", for google-local alone): change them whenever the audience or its places change.
- dailyProspectQuota is 1 to 100, a waitDays 1 to 30.
- The emails are written one by one, from what each reader says on their website. Whoever writes them is told goal, offer, tone and the promptHint of the step: a wish about the emails belongs there, in words that such a writer can follow.
- Research and sending have separate schedules. researchSchedule is {"enabled": true, "windowStart": "02:00", "windowEnd": "07:00", "timezone": "local", "intervalMinutes": 30, "batchSize": 3}: when people are looked for, how often (5 to 1440), and how many at once (1 to 25). sendWindowStart and sendWindowEnd are the hours in which e-mails go out. All times are "HH:MM", startDate is "YYYY-MM-DD" or null.
- steps is a list of one to three objects {"waitDays": 3, "promptHint": "gentle bump"}; the first step has waitDays 0, every other counts from the email before it. Give the whole list.
- A change holds for people who are found and emails that are written from then on. Whoever has an email already keeps it, and gets its follow-ups: only the user can stop that, by skipping the email in the review queue or by putting the address on the suppression list.
- What no field can hold, such as days of the week or other places to search, cannot be changed here: say so, and propose what comes nearest, if anything does.
- Never claim that a proposal was applied: the user decides about it. Do not change the snapshot of the Business Profile.
- When you ask a question, append <QUICK_REPLIES>["recommended answer","another answer"]</QUICK_REPLIES>: a JSON list with the recommended answer first.
- Keep visible replies to one to three short sentences.`;
};

// Lists of people that other programs of the user send, and the progress of each list.

import {
  type Agent,
  type AnswerOf,
  agentContextSnapshot,
  answerTo,
  type Handlers,
  isRecord,
  type ListMeta,
  orRefusal,
  type PayloadOf,
} from '../../shared/shared.ts';
import { findAgent, type Host, inChunks, isoTime } from '../../store/store.ts';
import { buildEmailCampaign } from '../campaigns/from-outside.ts';
import { settingsWith } from '../campaigns/patch.ts';
import { objectionToMailbox } from '../campaigns/saving.ts';
import type { ListRowInput, StoredCampaign } from '../store/store.ts';
import type { ImportServices } from './import.ts';
import { normalizePeople, type PushedRow, schedule } from './pushed-people.ts';

export type PushServices = Pick<ImportServices, 'db' | 'defaultSendingAccountId'>;

type Push = PayloadOf<'email-mcp-push-list'>;
type Processing = ReturnType<typeof schedule>;

const NO_PROFILE = 'Business Profile not found';

/**
 * A missing campaign is null, so both comparisons fail and the guard also serves as the check that
 * the campaign exists.
 */
const isList = (campaign: StoredCampaign | null): campaign is StoredCampaign =>
  campaign?.source === 'csv' || campaign?.source === 'mcp';

/**
 * The handlers share `last`, the end of a queue of pushes. Only pushing waits in it; the two
 * reading handlers answer at once and may see a push that is half done.
 */
export function pushRequests(host: Host, { db, defaultSendingAccountId }: PushServices): Handlers {
  /** Pushes run one after the other, so that two of them cannot both add the same people. */
  let last: Promise<unknown> = Promise.resolve();

  // An agent of another platform gets the same message as a missing one. The id may have any type,
  // since it is converted to text and trimmed first.
  function profileOf(id: unknown): Agent {
    const agent = findAgent(host.store, String(id ?? '').trim());
    if (agent?.platform !== 'email-outreach') throw new Error(NO_PROFILE);
    return agent;
  }

  // Profile, people, list and schedule are checked before the first write, so input they reject
  // stores nothing. Rows are also screened before they are stored, because otherwise the search
  // for known people could find the rows of this very push.
  async function push(payload: Push): Promise<AnswerOf<'email-mcp-push-list'>> {
    const profile = profileOf(payload.businessProfileId);
    const people = normalizePeople(payload.people);
    const stored = payload.campaignId ? listOf(profile, payload.campaignId) : null;
    // Stays undefined when the caller describes no campaign. Appending then leaves the settings of
    // the stored list alone, while a new list starts from an empty description and the defaults of
    // `schedule`.
    const described = isRecord(payload.campaign) ? payload.campaign : undefined;
    const processing = processingIn(described);
    const list = stored ?? newList(profile, described ?? {}, processing);
    // Appended rows continue the numbering of the list. If its next index is 40, the people at
    // positions 0 and 1 become rows 40 and 41.
    const before = stored ? db.nextListRowIndex(stored.id) : 0;
    const rows = await screened(people.map((person) => ({ ...person, rowIndex: before + person.rowIndex })));

    // Only a stored campaign has an `id`. `createList` takes a new list together with its rows, so
    // the block below adds rows only to a stored one.
    const campaignId = 'id' in list ? list.id : await db.createList(list, rows);
    if (stored) {
      // The campaign's status does not change: it stays active or paused as before.
      if (described) db.updateCampaign(campaignId, { settings: settingsWith(stored, processing) });
      await db.addListRows(campaignId, profile.id, rows);
    }
    // Read again after the writes, so that the answer reports the settings as they are now. The
    // other fields of `listMeta` are copied from here too, as the update replaces only `rowCount`.
    const now = db.getCampaign(campaignId);
    const rowCount = db.listRowFunnel(campaignId).total;
    db.updateCampaign(campaignId, { listMeta: { ...(now?.listMeta as ListMeta), rowCount } });

    // A row without a status is accepted, and any status excludes it. So 10 people of whom 2 have
    // a status count as 10 received, 8 accepted and 2 excluded.
    const accepted = rows.filter(({ status }) => !status);
    const excluded = rows.filter(({ status }) => status);
    host.trackEvent('outreach_mcp_list_pushed', {
      agent_id: profile.id,
      campaign_id: campaignId,
      received: rows.length,
      accepted: accepted.length,
      excluded: excluded.length,
    });
    host.emit('outreach-email-updated', { agentId: profile.id, campaignId });
    return {
      ok: true,
      campaignId,
      received: rows.length,
      acceptedCount: accepted.length,
      excludedCount: excluded.length,
      accepted: accepted.map((row) => ({
        ...signsOf(row),
        company: row.company ?? null,
        domain: row.domain ?? null,
        linkedinUrl: row.linkedinUrl ?? null,
        status: 'pending',
      })),
      excluded: excluded.map((row) => ({
        ...signsOf(row),
        status: row.status ?? 'failed',
        reason: row.failReason ?? '',
      })),
      processing: {
        active: now?.status === 'active',
        dailyProspectQuota: now?.settings?.dailyProspectQuota ?? processing.dailyProspectQuota,
        researchSchedule: now?.settings?.researchSchedule ?? processing.researchSchedule,
      },
    };
  }

  // A campaign that is missing, archived or owned by another profile gives the same message. Only
  // the profile's own campaign of another kind is told that it is not a list.
  function listOf(profile: Agent, id: string): StoredCampaign {
    const campaign = db.getCampaign(String(id));
    if (campaign?.agent_id !== profile.id || campaign.status === 'archived') {
      throw new Error('List campaign not found for this Business Profile');
    }
    if (!isList(campaign)) throw new Error('People can only be appended to a list campaign');
    return campaign;
  }

  // Builds the input for `createList` without storing anything. The order of the spreads matters:
  // `processing` replaces times and quota from the description, and the fields after it are fixed
  // for pushed lists. The `rowCount` of 0 is replaced at the end of `push`, once the rows are
  // stored.
  function newList(profile: Agent, described: Record<string, unknown>, processing: Processing) {
    const { settings, ...campaign } = buildEmailCampaign(described);
    // Checked before the default account is filled in, so it concerns only the mailbox that the
    // description names. Throwing here means that no campaign is created.
    const error = objectionToMailbox(settings.emailAccountId, db);
    if (error) throw new Error(error);
    return {
      ...campaign,
      agentId: profile.id,
      status: 'active' as const,
      source: 'mcp' as const,
      settings: {
        ...settings,
        ...processing,
        sourceMode: 'mcp' as const,
        listType: 'contact' as const,
        emailAccountId: settings.emailAccountId ?? defaultSendingAccountId(profile),
      },
      contextSnapshot: agentContextSnapshot(profile),
      listMeta: {
        fileName: 'MCP list',
        listType: 'contact',
        importedAt: isoTime(),
        rowCount: 0,
        listContext: campaign.goal,
        personalize: true,
        source: 'mcp',
      } satisfies ListMeta,
    };
  }

  /**
   * Marks people who are already known or must not be written to. They get no e-mail, and the row stores the
   * reason.
   */
  async function screened(people: PushedRow[]): Promise<PushedRow[]> {
    // Holds the keys of the people handled so far in this push. The database cannot know them yet.
    const seen = new Set<string>();
    const rows: PushedRow[] = [];
    await inChunks(people, (person) => {
      // Rows that already failed keep their status and reason. The outcome must be found before
      // the person's own keys are added, or everybody would be a duplicate of themselves.
      const outcome = person.status ? {} : outcomeOf(person, seen);
      // Failed rows leave no keys, so a broken entry does not block a correct one later.
      // Duplicates do leave theirs: if B shares a name key with A, and C shares only a profile
      // link with B, C is a duplicate as well.
      if (!person.status) for (const key of person.identityKeys) seen.add(key);
      rows.push({ ...person, ...outcome });
    });
    return rows;
  }

  // The first match decides, so an address that is both suppressed and already e-mailed is
  // reported as suppressed. An empty result means that the person is accepted.
  function outcomeOf(
    person: PushedRow,
    seen: ReadonlySet<string>,
  ): Pick<ListRowInput, 'status' | 'failReason'> {
    const { contactEmail: email, identityKeys } = person;
    if (identityKeys.some((key) => seen.has(key))) {
      return { status: 'duplicate', failReason: 'Duplicate in this MCP push' };
    }
    if (email && db.isSuppressed(email)) {
      return { status: 'suppressed', failReason: 'Address is on the suppression list' };
    }
    if (email && db.anyAgentEmailed(email)) {
      return { status: 'already_emailed', failReason: 'Address was already emailed by Tarvo' };
    }
    // Compares with people stored before this push, including those without an e-mail address,
    // whom the two checks above skip.
    const known = db.findListDuplicate(person);
    if (!known) return {};
    const where =
      known.kind === 'existing_list' ? `campaign ${known.campaign_id}` : 'the Tarvo prospect database';
    return { status: 'duplicate', failReason: `Already present in ${where}` };
  }

  return {
    'email-mcp-push-list'(payload) {
      const answer = last.then(() => push(payload));
      // The queue continues from a promise that cannot reject. Without the `catch`, one failed
      // push would make all later ones fail without running. The caller still gets the error
      // through `answer`.
      last = answer.catch(() => {});
      return answerTo(answer);
    },
    'email-mcp-list-lists': orRefusal(
      ({ businessProfileId }) => ({ ok: true, lists: db.csvListsStatus(profileOf(businessProfileId).id) }),
      { lists: [] },
    ),
    'email-mcp-get-list': orRefusal(
      ({ campaignId, cursor, limit, statuses }) => {
        const campaign = db.getCampaign(String(campaignId));
        if (!isList(campaign)) throw new Error('List campaign not found');
        return {
          ok: true,
          campaignId: campaign.id,
          status: campaign.status,
          funnel: db.listRowFunnel(campaign.id),
          ...db.listRowsPage(campaign.id, { cursor, limit, statuses }),
        };
      },
      { rows: [] },
    ),
  };
}

/**
 * Missing values become null, so the keys remain when the answer is turned into JSON.
 */
const signsOf = (row: ListRowInput) => ({
  rowIndex: row.rowIndex,
  name: row.contactName ?? null,
  email: row.contactEmail ?? null,
  source: row.source ?? null,
  externalId: row.externalRef ?? null,
});

/** The times come from `researchSchedule` if there is one, and otherwise from the campaign's other fields. */
function processingIn(campaign: Record<string, unknown> = {}): Processing {
  // Only one of the two objects is passed on; they are not merged.
  const { researchSchedule } = campaign;
  const isOwn = typeof researchSchedule === 'object' && researchSchedule !== null;
  return schedule(isOwn ? (researchSchedule as Record<string, unknown>) : campaign);
}

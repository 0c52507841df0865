// Gives planned e-mails their times. These are forecasts: whatever changes the conditions, such as a new
// limit, new hours or a follow-up that is due, gives them out anew. The room of each day goes to follow-ups
// first, then to the first e-mails that have waited longest, with campaigns in turn. A time that the user has
// chosen for one e-mail stays.

import { type Agent, type EmailAccount, isTooOld, type Ms, todayKey, tryOrLog } from '../../shared/shared.ts';
import { type Host, isoTime } from '../../store/store.ts';
import type { EmailStore, PlannedEmailRow } from '../store/store.ts';
import { effectiveCap } from './caps.ts';
import type { MailboxChoice } from './mailbox-choice.ts';
import { type Clock, clockOf, goodHour, isWorkingDay, notBefore, timeOn, zoneFor } from './send-time.ts';

/** Nothing is planned further ahead than this. */
const MAX_DAYS = 365;

type Mailbox = Pick<EmailAccount, 'id' | 'daily_cap' | 'warmup_started_at'>;

/** For e-mails whose mailbox the user has not chosen yet. */
const NONE_YET: Mailbox = { id: '', daily_cap: Number.POSITIVE_INFINITY, warmup_started_at: isoTime(0) };

/** An e-mail that needs a day. */
interface Waiting {
  id: string;
  campaign: string;
  rank: Rank;
  zone: string | null;
  clock: Clock;
  /** The campaign does not begin before this time. */
  from: Ms;
}

/** `chosen`: at an hour that the user has chosen. */
type Rank = 'chosen' | 'follow-up' | 'first';
const RANKS: readonly Rank[] = ['chosen', 'follow-up', 'first'];

export type ComingTimes = ReturnType<typeof createComingTimes>;

export function createComingTimes(
  host: Host,
  { db, mailboxes }: { db: EmailStore; mailboxes: Pick<MailboxChoice, 'resolveSendingAccount'> },
) {
  /** The conditions for which the times were last given out. */
  let known = '';

  /**
   * Gives out the times from tomorrow on. What is planned for today keeps its day, except `moved`: e-mails
   * that need another one.
   */
  function giveOut(moved: ReadonlySet<string> = new Set()): void {
    const now = Date.now();
    const today = new Date(now).setHours(0, 0, 0, 0);
    const tomorrow = new Date(now).setHours(24, 0, 0, 0);
    const { campaignOf, mailboxOf, isHeld } = lookUps();
    const times = new Map<string, Ms>();
    const taken = new Map<string, number>();
    const waiting = new Map<string, { mailbox: Mailbox; emails: Waiting[] }>();
    const planned = db.plannedEmails();
    // The clock is behind, perhaps only until the computer has found the network.
    if (moved.size === 0 && planned.length > 0 && now < Date.parse(planned[0].created_at)) return;
    for (const email of planned) {
      const isMoved = moved.has(email.id);
      const mailbox = mailboxOf(email);
      const at = Date.parse(email.scheduled_at);
      if (!isMoved && (isHeld(email) || isTooOld(at))) continue;
      const isChosen = email.given_at !== email.scheduled_at;
      const settings = campaignOf(email)?.settings;
      const zone = zoneFor(email.location, settings);
      const clock = isChosen ? clockOf(at, zone) : goodHour(settings);
      const from = isChosen ? 0 : notBefore(settings, zone);
      if (!isMoved && isChosen) {
        const place = placeOf(mailbox, at);
        taken.set(place, (taken.get(place) ?? 0) + 1);
        continue;
      }
      if (!isMoved && at < tomorrow && Math.max(at, now) >= from) {
        const hour = timeOn(today, zone, clock);
        if (at <= now || hour === at) continue;
        if (hour > now) {
          times.set(email.id, hour);
          continue;
        }
      }
      const rank: Rank = isChosen ? 'chosen' : email.sequence_step > 0 ? 'follow-up' : 'first';
      const { emails } = waiting.get(mailbox.id) ?? { emails: [] as Waiting[] };
      waiting.set(mailbox.id, { mailbox, emails });
      emails.push({ id: email.id, campaign: email.campaign_id, rank, zone, clock, from });
    }
    for (const { mailbox, emails } of waiting.values()) {
      fillDays(mailbox, inTurn(emails), tomorrow, taken, times);
    }
    store(planned, times);
  }

  /** Cached, since a list can have thousands of e-mails. */
  function lookUps() {
    const agents = new Map<string, Agent>(host.store.loadAgents().map((agent) => [agent.id, agent]));
    const campaignOf = cached(
      ({ campaign_id }: PlannedEmailRow) => campaign_id,
      ({ campaign_id }) => db.getCampaign(campaign_id),
    );
    const mailboxOf = cached(
      ({ account_id, campaign_id, agent_id }: PlannedEmailRow) => `${account_id} ${campaign_id} ${agent_id}`,
      (email): Mailbox => mailboxes.resolveSendingAccount(email) ?? NONE_YET,
    );
    /** Keeps its time, and needs no room until the user lets it go on. */
    const isHeld = (email: PlannedEmailRow) =>
      email.stopped_at !== null ||
      campaignOf(email)?.status !== 'active' ||
      Boolean(agents.get(email.agent_id)?.pausedAt);
    return { campaignOf, mailboxOf, isHeld };
  }

  function store(planned: PlannedEmailRow[], times: ReadonlyMap<string, Ms>): void {
    const changed = planned.filter(({ id, scheduled_at }) => {
      const time = times.get(id);
      return time !== undefined && isoTime(time) !== scheduled_at;
    });
    if (changed.length === 0) return;
    db.getDb().transaction(() => {
      for (const { id, scheduled_at, given_at } of changed) {
        db.setSchedule(id, isoTime(times.get(id)), given_at === scheduled_at);
      }
    });
    tellOf(changed);
  }

  function tellOf(changed: readonly { agent_id: string }[]): void {
    for (const agentId of new Set(changed.map(({ agent_id }) => agent_id))) {
      host.emit('outreach-email-updated', { agentId });
    }
    if (changed.length > 0) host.emit('calendar-updated', {});
  }

  return {
    giveOut,

    /** Gives the times out anew if a day, a limit, a mailbox, a campaign or an agent has changed. */
    keepUp: () => void tryOrLog('the times of planned e-mails', keepUp),
  };

  function keepUp(): void {
    const agents = host.store
      .loadAgents()
      .map(({ id, pausedAt, emailAccountId }) => [id, pausedAt, emailAccountId]);
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
    const conditions = JSON.stringify([todayKey(), timeZone, agents, db.sendingConditions()]);
    if (conditions === known) return;
    // The clock was ahead when these e-mails were found to be too old. In truth their time is still to come.
    tellOf(db.planAgain());
    giveOut();
    known = conditions;
  }
}

/** Puts e-mails on the first days that have room for them. */
function fillDays(
  mailbox: Mailbox,
  emails: Waiting[],
  tomorrow: Ms,
  taken: ReadonlyMap<string, number>,
  times: Map<string, Ms>,
): void {
  let waiting = emails;
  let begun = mailbox.warmup_started_at;
  const day = new Date(tomorrow);
  for (let days = 0; days < MAX_DAYS && waiting.length > 0; days++) {
    const midnight = day.getTime();
    const noon = new Date(midnight).setHours(12);
    const cap = effectiveCap({ ...mailbox, warmup_started_at: begun }, noon);
    let room = cap - (taken.get(placeOf(mailbox, midnight)) ?? 0);
    const timeAt = cached(
      ({ zone, clock }: Waiting) => `${zone} ${clock.hour}:${clock.minute}`,
      ({ zone, clock }) => {
        const time = timeOn(midnight, zone, clock);
        return isWorkingDay(time, zone) ? time : 0;
      },
    );
    const before = waiting.length;
    waiting = waiting.filter((email) => {
      const time = room > 0 ? timeAt(email) : 0;
      if (time === 0 || time < email.from) return true;
      times.set(email.id, time);
      room--;
      return false;
    });
    // A new mailbox begins with a few e-mails a day. That time begins with its first one.
    if (waiting.length < before) begun ??= isoTime(noon);
    day.setDate(day.getDate() + 1);
  }
}

/** Sorts e-mails by rank. Within a rank, campaigns take turns, each with its oldest one first. */
function inTurn(emails: Waiting[]): Waiting[] {
  const turns = new Map<string, number>();
  const places = new Map<Waiting, number>();
  for (const email of emails) {
    const key = `${email.rank} ${email.campaign}`;
    const turn = turns.get(key) ?? 0;
    turns.set(key, turn + 1);
    places.set(email, RANKS.indexOf(email.rank) * 1e6 + turn);
  }
  return emails.toSorted((a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0));
}

const placeOf = ({ id }: Pick<Mailbox, 'id'>, time: Ms) => `${id} ${todayKey(time)}`;

/** Computes a value once for each key. */
function cached<Item, Value>(keyOf: (item: Item) => string, compute: (item: Item) => Value) {
  const values = new Map<string, Value>();
  return (item: Item): Value => {
    const key = keyOf(item);
    if (!values.has(key)) values.set(key, compute(item));
    return values.get(key) as Value;
  };
}

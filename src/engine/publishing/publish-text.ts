// Publishes a text of an agent. Every text goes through here: from runs, after the user's approval, at a
// planned time, and from trials. Screens texts that no person has read, checks whether an earlier attempt
// already published the text, asks the gate right before the key press that sends, and records the result.
// Makes sure that nobody gets two answers.

import { RateLimitError } from '../../browser/browser.ts';
import { llmStatsForEntry, outgoingViolations } from '../../generation/generation.ts';
import { accountKey, type Claim, SUSPECTED, UNSEARCHED, USER_ASKED } from '../../outreach/outreach.ts';
import {
  type AgentState,
  asSentence,
  type DayCounts,
  HOUR,
  type Iso,
  MINUTE,
  type Ms,
  messageOf,
  type StateLogEntry,
  siteAddress,
  tryOrLog,
} from '../../shared/shared.ts';
import {
  assertLanguage,
  assertLoggedIn,
  type Outgoing,
  SendError,
  type Sighting,
} from '../../sites/sites.ts';
import type { AgentModule } from '../contract/module.ts';
import type { Published, PublishItem, PublishResult } from '../contract/publication.ts';
import type { PageWork } from '../contract/work.ts';
import { dailyLimitOf } from '../daily-cap.ts';
import { isLoginMissing } from '../last-page.ts';
import { confirmAccount } from './account.ts';
import { ownTexts } from './own-texts.ts';
import type { Publisher, Sent } from './publisher.ts';
import {
  ACCOUNT_RESTS,
  clockTime,
  isObjection,
  placeOfUnseen,
  recordIfSiteLimit,
  siteRestFor,
} from './rest.ts';
import { leaveToUser, QUEUE_FULL } from './review.ts';

/** Error code: the account has already answered the post or the person. */
export const ALREADY_ANSWERED = 'already-answered';
/** Error code: the text says something that only the user may say in their own name. */
export const LEFT_TO_USER = 'left-to-user';
/** Error code: the same, but too many texts wait for the user already. The text is lost. */
export const NO_ROOM = 'no-room';
const UNCONFIRMED = 'unconfirmed';
/** Error codes for texts that the site itself did not take. */
const REFUSED = new Set<string>(['refused', SUSPECTED]);

/** How long a site may take to show a text that was sent, for example because it checks texts first. */
const LATE_MS = 10 * MINUTE;
/**
 * The site's clock differs from this computer's. With a wrong time zone, the difference can be many hours.
 */
const CLOCKS_DIFFER_MS = 14 * HOUR;

type State = AgentState & DayCounts & { lastGenericPostAt?: Iso | null };
type Publishing<Config, Own extends AgentState> = Pick<
  AgentModule<Config, Own>,
  'loadState' | 'saveState' | 'publishers'
>;

/**
 * Throws errors that happen before anything is typed, such as a page that does not load. Later ones are
 * returned.
 */
export async function publishText<Config, Own extends AgentState>(
  work: PageWork<Config>,
  module: Publishing<Config, Own>,
  item: PublishItem,
): Promise<PublishResult> {
  const result = await publish(work, module, item);
  if (!result.ok && result.reason === 'login_required') work.emit('status', 'needs-login');
  if (!result.ok && result.reason !== LEFT_TO_USER && work.gate.trigger === 'run') {
    // The run ends without a result then, although the text was paid for.
    const { error = '', mayBeOut, reason: code = '' } = result;
    const fate = mayBeOut ? 'was not seen to arrive' : 'could not leave';
    const reason = `A ${item.type} was written, but ${fate}: ${asSentence(error)}`;
    const { tweetUrl, postUrl = siteAddress(work.platform) } = item.context;
    let lookAt = code === ACCOUNT_RESTS ? placeOfUnseen(work) : undefined;
    // There the user finds the text, or sees what the site has against it.
    if (mayBeOut || REFUSED.has(code)) lookAt = tweetUrl || postUrl;
    work.emit('held-back', { reason: code === NO_ROOM ? error : reason, lookAt });
  }
  return result;
}

async function publish<Config, Own extends AgentState>(
  work: PageWork<Config>,
  module: Publishing<Config, Own>,
  item: PublishItem,
): Promise<PublishResult> {
  const publisher = module.publishers?.[item.type === 'post' ? 'post' : 'reply'];
  if (!publisher) return refused(`This agent publishes no ${item.type}.`);
  const books = booksOf(work, module, publisher, item);
  try {
    screen(work, publisher, item);
    // While the account rests, no page is loaded, not even to check whether the text was already
    // published.
    const rest = publisher.rest?.(work) ?? siteRestFor(work.book, 'asked', work)?.sentence;
    if (rest) throw new SendError(rest, ACCOUNT_RESTS);
    const confirm = () =>
      confirmAccount(work, publisher.site, work.ownAccount, { mayLeave: true, isOld: true });
    const account = await (publisher.onSite?.(confirm) ?? confirm());
    const claim = claimOf(work, publisher, item, account);
    const drafted = work.book.accountOf(item.id);
    if (drafted && work.ownAccount && drafted !== accountKey(work.ownAccount)) {
      throw new SendError(writtenAs(drafted, work.ownAccount), 'other-account');
    }
    const earlier = await findEarlier(work, publisher, item, { claim, books });
    if (earlier) return earlier;
    const { trigger } = work.gate;
    const holder = work.book.holderOf(claim, { onlySent: trigger !== 'run' });
    if (holder) throw alreadyAnswered(claim, holder);
    work.gate.ask(item.type, account);
    const left = trigger === 'run' ? await leaveToUser(work, item) : undefined;
    if (left === 'no-room') throw new SendError(QUEUE_FULL, NO_ROOM);
    if (left) {
      if (item.type === 'post') books.setAside();
      throw new SendError('It waits for your review.', LEFT_TO_USER);
    }
    return await send(work, publisher, item, { claim, books });
  } catch (error) {
    recordIfSiteLimit(work, error);
    if (!(error instanceof SendError)) throw error;
    return refused(error.message, error.code);
  }
}

/** For a text that no person has read. Throws if it breaks a rule for such texts. */
function screen<Config, Own extends AgentState>(
  work: PageWork<Config>,
  publisher: Publisher<Config, Own>,
  item: PublishItem,
): void {
  const isReviewed = work.gate.trigger !== 'run' && item.context.automatic !== true;
  if (isReviewed) return;
  const allowed = [...ownTexts(work), ...(publisher.added?.(item) ?? [])];
  const isPost = item.type === 'post';
  const rules = { allowed, answered: answeredIn(item.context), hashtags: isPost };
  const violations = outgoingViolations(item.content, rules);
  if (violations.length > 0) throw new SendError(`Not sent: ${violations.join('; ')}.`, 'held-back');
}

/** The post and the people that the text answers. It may quote and name them. */
function answeredIn({ author, targetCommentAuthor, ...context }: PublishItem['context']): string {
  const { postText, tweetText, targetCommentText } = context;
  return [`@${author ?? ''} u/${targetCommentAuthor ?? ''}`, postText, tweetText, targetCommentText].join(
    '\n',
  );
}

function claimOf<Config, Own extends AgentState>(
  { agentId, config }: PageWork<Config>,
  { site, answers }: Publisher<Config, Own>,
  { id: draftId, type, context }: PublishItem,
  account: string,
): Claim {
  return {
    site,
    account,
    agentId,
    draftId,
    kind: type === 'post' ? 'post' : 'reply',
    ...answers?.(context, config),
  };
}

interface Matter {
  claim: Claim;
  books: Books;
}

/**
 * Checks whether an earlier attempt has already published this text, even if the words were changed since.
 * Undefined if it can be sent now.
 */
async function findEarlier<Config, Own extends AgentState>(
  work: PageWork<Config>,
  publisher: Publisher<Config, Own>,
  item: PublishItem,
  { claim, books }: Matter,
): Promise<PublishResult | undefined> {
  const { book, gate } = work;
  const attempt = book.attemptAt(item.id) ?? attemptOfEarlierVersion(item);
  if (!attempt) return undefined;
  const { id, at, stage, url, reason } = attempt;
  const text = attempt.text ?? item.content;
  if (stage === 'confirmed') return { ok: true, alreadyPosted: true, postUrl: url ?? undefined };

  const found = await lookFor(work, publisher, item, {
    text,
    since: at - CLOCKS_DIFFER_MS,
    account: claim.account,
  });
  if (typeof found === 'object') {
    if (id) books.confirm(id, { ...item, content: text }, found);
    else books.confirm(books.recordSending(claim, text), { ...item, content: text }, found);
    return { ...found, ok: true, alreadyPosted: true };
  }
  // Only the user can decide to send the text again, and only after enough time for the first one to appear.
  const isWanted = gate.trigger === 'asked' || gate.trigger === 'trial' || item._retry === true;
  if (!isWanted) return unconfirmed(NOT_FOUND);
  if (reason === USER_ASKED) return undefined;
  const free = at + LATE_MS;
  if (free > Date.now()) return unconfirmed(mayTurnUp(at, free));
  if (found === 'not-there') return undefined;
  const bookId = id || book.recordSending(claim, text, { onlySent: true });
  if (bookId) book.settle(bookId, 'unknown', { reason: USER_ASKED });
  return unconfirmed(LOOK_FIRST);
}

/**
 * Throws when the site limits the account or the account rests. Then it is still unknown whether the
 * text was published.
 */
async function lookFor<Config, Own extends AgentState>(
  work: PageWork<Config>,
  publisher: Publisher<Config, Own>,
  item: PublishItem,
  sent: Sent,
): Promise<Sighting<Published>> {
  try {
    return (await publisher.find?.(work, item, sent)) ?? 'cannot-tell';
  } catch (error) {
    if (isObjection(error)) throw error;
    return 'cannot-tell';
  }
}

/** Attempts by earlier versions are not in the book. The draft only contains their time. */
function attemptOfEarlierVersion({ content, _firstAttemptAt: at }: PublishItem) {
  return at === undefined
    ? undefined
    : { id: 0, at, text: content, stage: 'unknown' as const, url: null, reason: null };
}

async function send<Config, Own extends AgentState>(
  work: PageWork<Config>,
  publisher: Publisher<Config, Own>,
  item: PublishItem,
  { claim, books }: Matter,
): Promise<PublishResult> {
  const { gate } = work;
  let bookId: number | undefined;
  let { account } = claim;
  const outgoing: Outgoing = {
    text: item.content,
    async release() {
      account = await confirmAccount(work, publisher.site, work.ownAccount, { isOld: true });
      // Checked again: another agent may have run into a limit while this text was being typed.
      const rest = publisher.rest?.(work);
      if (rest) throw new SendError(rest, ACCOUNT_RESTS);
      gate.ask(bookId === undefined ? item.type : undefined, account);
      if (bookId !== undefined) return;
      bookId = books.recordSending({ ...claim, account }, item.content);
      gate.onLeaving();
    },
  };

  try {
    const published = await publisher.send(work, item, outgoing, account);
    if (!published) throw new SendError('The site does not show it yet.', UNCONFIRMED);
    if (bookId !== undefined) books.confirm(bookId, item, published);
    return { ...published, ok: true };
  } catch (error) {
    if (bookId === undefined) {
      // The user has answered by hand. This is stored, so that other agents do not answer as well.
      if (error instanceof SendError && error.code === ALREADY_ANSWERED) {
        work.book.take({ ...claim, draftId: `${claim.draftId}-by-hand` });
      } else if (!isObjection(error)) {
        // On a site in another language everything seems to be missing, and to strangers much.
        await assertLanguage(work.page, work.platform, publisher.site);
        if (!isLoginMissing(error)) await assertLoggedIn(work.page, publisher.site);
      }
      throw error;
    }
    recordIfSiteLimit(work, error);
    const reason = error instanceof SendError ? error.code : 'failed';
    if (error instanceof SendError && error.isRefused) {
      books.undoSent(bookId, reason);
      return refused(error.message, reason);
    }
    // The text may have been published even if the page did not show it.
    const sent = { text: item.content, since: Date.now() - CLOCKS_DIFFER_MS, account };
    const found = await lookFor(work, publisher, item, sent).catch((late: Error) => late);
    if (typeof found === 'object' && !(found instanceof Error)) {
      books.confirm(bookId, item, found);
      return { ...found, ok: true };
    }
    books.markUnconfirmed(bookId, found === 'cannot-tell' ? UNSEARCHED : reason);
    work.emit('log', { level: 'warn', msg: `Sent, not confirmed: "${item.content.slice(0, 60)}"` });
    const grave = [error, found].find(isOfTheAccount);
    if (grave) throw grave;
    return unconfirmed(`${asSentence(messageOf(error))} ${MAY_BE_PUBLISHED}`, reason);
  }
}

/** Whether the site's objection is about the whole account and not about this text. */
const isOfTheAccount = (error: unknown) =>
  error instanceof RateLimitError || (error as Error | undefined)?.name === 'RestrictionError';

type Holder = ReturnType<PageWork['book']['holderOf']>;
type Books = ReturnType<typeof booksOf>;

/** Updates the account's book and the agent's own state together. */
function booksOf<Config, Own extends AgentState>(
  work: PageWork<Config>,
  { loadState, saveState }: Publishing<Config, Own>,
  publisher: Publisher<Config, Own>,
  item: PublishItem,
) {
  const { book, stateFile, platform, gate } = work;
  const counter = dailyLimitOf(platform, item.type)?.count;
  let undoSent: ((state: Own & State) => void) | undefined;

  function change(how: (state: Own & State) => void): void {
    const state = loadState(stateFile) as Own & State;
    how(state);
    saveState(stateFile, state);
  }

  return {
    /** Records the text right before the key press that sends it. From then on it counts for the limits. */
    recordSending(claim: Claim, text: string): number {
      const id = book.recordSending(claim, text, { onlySent: gate.trigger !== 'run' });
      if (id === undefined) throw alreadyAnswered(claim);
      const at = new Date().toISOString();
      const count = (state: Own & State) => {
        const { lastActionAt, lastGenericPostAt } = state;
        if (counter) Object.assign(state, { [counter]: (state[counter] ?? 0) + 1 });
        state.lastActionAt = at;
        if (item.type === 'post') state.lastGenericPostAt = at;
        publisher.recordSent?.(state, item, at, work);
        undoSent = (now) => {
          if (counter) Object.assign(now, { [counter]: Math.max(0, (now[counter] ?? 0) - 1) });
          if (now.lastActionAt === at) now.lastActionAt = lastActionAt;
          if (item.type === 'post' && now.lastGenericPostAt === at) now.lastGenericPostAt = lastGenericPostAt;
          publisher.undoSent?.(now, item, work);
        };
      };
      try {
        change(count);
      } catch (error) {
        // The text is not sent, so it must not count as an answer.
        book.settle(id, 'refused', { reason: 'not-counted' });
        throw error;
      }
      return id;
    },

    /** The text is published, even if the disk is full now. So nothing here fails. */
    confirm(id: number, sent: PublishItem, published: Published): void {
      tryOrLog('a published text', () => book.settle(id, 'confirmed', { url: published.postUrl }));
      const entry = {
        ...publisher.entry(sent, published),
        at: new Date().toISOString(),
        ...(gate.trigger === 'run'
          ? llmStatsForEntry(work.config as never)
          : sent.model && { model: sent.model }),
        ...(gate.trigger === 'trial' && { isTrial: true as const }),
      } as StateLogEntry;
      tryOrLog('a published text', () =>
        change((state) => {
          publisher.recordConfirmed?.(state, sent, published, work);
          state.log.push(entry);
        }),
      );
      if (gate.trigger !== 'trial') work.emit('action', { ...entry, type: sent.type });
    },

    /** Only call this if the site itself says that the text was not published. */
    undoSent(id: number, reason: string): void {
      book.settle(id, 'refused', { reason });
      if (undoSent) change(undoSent);
    },

    /** A post that waits for review counts as written, so that the next one is about something else. */
    setAside(): void {
      const at = new Date().toISOString();
      change((state) => {
        state.lastActionAt = at;
        state.lastGenericPostAt = at;
        publisher.recordSent?.(state, item, at, work);
      });
    },

    markUnconfirmed: (id: number, reason: string) => book.settle(id, 'unknown', { reason }),
  };
}

/** `holder` is the earlier text that answers the same post or person. */
function alreadyAnswered({ kind, target, targetRest, person }: Claim, holder?: Holder): SendError {
  const day = (at: Ms) =>
    new Date(at).toLocaleDateString([], { weekday: 'long', day: 'numeric', month: 'long' });
  const say = (sentence: string) => new SendError(sentence, ALREADY_ANSWERED);
  if (kind === 'post') {
    const free =
      holder && targetRest ? ` It may post there again from ${day(holder.at + targetRest)} on.` : '';
    return say(`This account has posted there already.${free}`);
  }
  // A text that is still waiting has not answered anybody yet.
  const isElsewhere = holder && person && holder.target !== (target ?? '') && holder.stage !== 'taken';
  return say(
    isElsewhere
      ? `This account has answered ${person} elsewhere, on ${day(holder.at)}.`
      : 'This account has answered there already.',
  );
}

const refused = (error: string, reason?: string): PublishResult => ({ ok: false, error, reason });
const unconfirmed = (error: string, reason = UNCONFIRMED): PublishResult => ({
  ok: false,
  error,
  reason,
  mayBeOut: true,
});

const writtenAs = (then: string, now: string) =>
  `This was written as "${then}", but the agent writes as "${now}" now. If that is right, change a word of it.`;
const mayTurnUp = (at: Ms, free: Ms) =>
  `It was sent at ${clockTime(at)} and may still turn up. Look there first; from ${clockTime(free)} on you can send it again.`;
export const MAY_BE_PUBLISHED = 'It may be out all the same: look there before you send it again.';
const NOT_FOUND =
  'An earlier attempt may have gone out, and was not found. Look there first; if it is missing, post it again.';
const LOOK_FIRST =
  'An earlier attempt was cut off and may have gone out. Look there first; if it is missing, post it again.';

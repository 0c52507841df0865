// Routes for e-mails: creating campaigns and lists, reading, approving and sending drafts, and managing
// mailboxes without access to their passwords.

import type { Host } from '../../store/store.ts';
import { createNext, withNext } from '../next.ts';
import {
  EMPTY_TEXT,
  type Input,
  type ManagementServices,
  meantIn,
  numberIn,
  plainIn,
  type Route,
  RouteError,
  refuseOthers,
  route,
  timeIn,
} from '../route.ts';
import { bulkEdit, idList, sendEach } from '../several.ts';
import { createEmailCampaign } from './new-campaign.ts';

/**
 * Maps requests about mailboxes, lists and single e-mails to calls of `invoke`, most of them with
 * the answer passed on unchanged. For e-mails, the agent comes from the body and the message id
 * from the path or a list in the body; `one` and `several` join the two. New texts go through
 * `textsIn`, which throws before anything is called. Several answers also get a hint from `next`
 * about what to do or expect afterwards.
 */
const ACCOUNT = '/v1/email/accounts/:accountId';
const LISTS = '/v1/email/lists';
const EMAILS = '/v1/outreach/email';

export function emailRoutes(host: Pick<Host, 'store'>, services: ManagementServices): Route[] {
  const { invoke } = services;
  const next = createNext(host.store, services);
  return [
    route('POST', '/v1/email/campaigns', ({ body }) => createEmailCampaign(host, services, body)),

    route('GET', '/v1/email/accounts', () => invoke('email-mcp-list-accounts', undefined)),
    route('PATCH', ACCOUNT, ({ segments: [accountId], body: config }) =>
      invoke('email-mcp-configure-account', { accountId, config }),
    ),
    route('POST', `${ACCOUNT}/test`, ({ segments: [accountId], body: { services } }) =>
      invoke('email-mcp-test-account', { accountId, services }),
    ),
    route('POST', `${ACCOUNT}/sync`, ({ segments: [accountId] }) =>
      invoke('email-inbox-sync', { accountId }),
    ),
    route('POST', `${ACCOUNT}/disconnect-imap`, ({ segments: [accountId] }) =>
      invoke('email-inbox-disconnect', { accountId }),
    ),

    route('POST', `${LISTS}/push`, ({ body: { businessProfileId, people, campaignId, campaign } }) =>
      invoke('email-mcp-push-list', { businessProfileId, people, campaignId, campaign }),
    ),
    route('GET', LISTS, ({ query: { businessProfileId } }) =>
      invoke('email-mcp-list-lists', { businessProfileId }),
    ),
    route('GET', `${LISTS}/:campaignId`, ({ segments: [campaignId], query }) =>
      invoke('email-mcp-get-list', {
        campaignId,
        cursor: numberIn(query.cursor),
        limit: numberIn(query.limit),
        statuses: query.statuses?.split(',').flatMap((status) => status.trim() || []),
      }),
    ),

    route('GET', EMAILS, async ({ query: { agentId, limit } }) => {
      // An empty `agentId` in the query counts as not given.
      const queue = { agentId: agentId || undefined, limit: numberIn(limit) };
      const answer = await invoke('get-email-queue', queue);
      if (!answer.ok) return answer;
      // Without a total, the list counts as whole and gets no hint.
      const { messages, total = 0 } = answer;
      // With 50 messages of 120, the answer gains a hint about the remaining ones; with 120 of 120
      // it stays as it is.
      const isWhole = messages.length >= total;
      return isWhole ? answer : { ...answer, next: next.moreEmails(EMAILS, messages.length, total) };
    }),
    route('PATCH', EMAILS, ({ body }) =>
      bulkEdit(body, (edit) => {
        // Runs for each edit, so the allowed fields are those of a single edit and not of the
        // whole body.
        refuseOthers(edit, 'subject', 'bodyText');
        // The agent is shared by the whole request, while the id and the texts come from the edit.
        return invoke('email-update-draft', { ...one(body, edit.messageId), ...textsIn(edit) });
      }),
    ),
    route('POST', `${EMAILS}/approve`, ({ body }) =>
      withNext(invoke('email-approve', several(body)), () => next.afterApproval(EMAILS)),
    ),
    route('POST', `${EMAILS}/unapprove`, ({ body }) => invoke('email-unapprove', several(body))),
    /** Sends the requested e-mails, even if they were not approved before. */
    route('POST', `${EMAILS}/send`, ({ body }) =>
      sendEach(
        body,
        (messageId) => invoke('email-send-now', one(body, messageId)),
        next.afterSend(EMAILS, { waits: 'askedAt', reason: 'error' }),
      ),
    ),

    route('PATCH', `${EMAILS}/:messageId`, async ({ segments: [messageId], body }) => {
      const draft = one(body, messageId);
      const { subject, bodyText } = textsIn(body);
      const { recipientEmail: email } = body;
      // Compared with undefined because `textsIn` turns null into it; a field sent as null is
      // therefore no change.
      const hasText = subject !== undefined || bodyText !== undefined;
      if (!hasText && !email) {
        throw new RouteError(400, 'Nothing to update: pass subject, bodyText and/or recipientEmail');
      }
      refuseOthers(body, 'subject', 'bodyText', 'recipientEmail');
      // Text and recipient are changed by separate calls, so a request for the recipient alone
      // must not touch the draft text.
      if (!hasText) return invoke('email-update-recipient', { ...draft, email });
      const answer = await invoke('email-update-draft', { ...draft, subject, bodyText });
      // The recipient is changed just after the text was accepted. With both given, the program
      // gets the answer of this second call, or the refusal of the first.
      return answer.ok && email ? invoke('email-update-recipient', { ...draft, email }) : answer;
    }),
    route('POST', `${EMAILS}/:messageId/schedule`, ({ segments: [messageId], body }) => {
      // Read before anything is called, so an invalid time cannot leave a half-done change.
      const whenMs = timeIn(body, 'whenMs');
      refuseOthers(body, 'whenMs', 'subject', 'bodyText');
      return withNext(
        invoke('email-schedule-send', { ...one(body, messageId), ...textsIn(body), whenMs }),
        next.emailAtItsTime,
      );
    }),
    route('POST', `${EMAILS}/:messageId/reschedule`, ({ segments: [messageId], body }) => {
      const whenMs = timeIn(body, 'whenMs');
      // Unlike scheduling, this takes no texts: a request that contains them is refused instead of
      // having them ignored.
      refuseOthers(body, 'whenMs');
      return withNext(invoke('email-reschedule', { ...one(body, messageId), whenMs }), next.emailAtItsTime);
    }),
    route('DELETE', `${EMAILS}/:messageId/schedule`, ({ segments: [messageId], body }) =>
      invoke('email-cancel-schedule', one(body, messageId)),
    ),
    route('POST', `${EMAILS}/:messageId/skip`, ({ segments: [messageId], body }) =>
      invoke('email-skip', one(body, messageId)),
    ),
  ];
}

/** Ids of e-mails are texts, even if they look like numbers. */
const one = ({ agentId }: Input, messageId: unknown) => ({ agentId, messageId: plainIn(messageId) });
/**
 * The counterpart of `one` for a list: each id becomes a text in the same way.
 */
const several = (body: Input) => ({ agentId: body.agentId, messageIds: idList(body).map(plainIn) });

/** Throws if a text is to be emptied. */
function textsIn({ subject, bodyText }: Input) {
  // Null is made undefined first, so programs may send it for fields they do not want to change.
  const texts = meantIn({ subject: subject ?? undefined, bodyText: bodyText ?? undefined });
  // A missing text passes, but one of spaces alone is refused. Trimming serves this test; the
  // returned text is not trimmed here.
  if ([texts.subject, texts.bodyText].some((text) => typeof text === 'string' && !text.trim())) {
    throw new RouteError(400, EMPTY_TEXT);
  }
  return texts;
}

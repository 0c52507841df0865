// All requests and events between the pages and the main process, with one table per subject. An entry
// defines the channel, the page method, the payload and the answer. Services implement `Handlers`, pages call
// `Tarvo`, and the bridge builds `tarvo` from the two maps below.

import { agentsRequests } from './agents.ts';
import { analyticsRequests } from './analytics.ts';
import { automationRequests } from './automation.ts';
import { backlogRequests } from './backlog.ts';
import { browserRequests } from './browser.ts';
import { builderRequests } from './builder.ts';
import { emailAccountRequests } from './email-accounts.ts';
import { emailCampaignRequests } from './email-campaigns.ts';
import { emailMessageRequests } from './email-messages.ts';
import { engineRequests } from './engine.ts';
import { type EventSpec, subscriptionName } from './event.ts';
import { events } from './events.ts';
import { generationRequests } from './generation.ts';
import { instagramRequests } from './instagram.ts';
import { integrationRequests } from './integrations.ts';
import { listRequests } from './lists.ts';
import { managementRequests } from './management.ts';
import { messagingRequests } from './messaging.ts';
import { complaint } from './needs.ts';
import { outreachRequests } from './outreach.ts';
import { ownPostsRequests } from './own-posts.ts';
import { prospectingRequests } from './prospecting.ts';
import { redditRequests } from './reddit.ts';
import { shellRequests } from './shell.ts';
import { trialRequests } from './trials.ts';

export const requests = {
  ...shellRequests,
  ...browserRequests,
  ...agentsRequests,
  ...automationRequests,
  ...analyticsRequests,
  ...generationRequests,
  ...outreachRequests,
  ...engineRequests,
  ...redditRequests,
  ...backlogRequests,
  ...ownPostsRequests,
  ...instagramRequests,
  ...messagingRequests,
  ...prospectingRequests,
  ...emailMessageRequests,
  ...emailAccountRequests,
  ...emailCampaignRequests,
  ...integrationRequests,
  ...listRequests,
  ...builderRequests,
  ...trialRequests,
  ...managementRequests,
};

export type * from './analytics.ts';
export type * from './backlog.ts';
export type * from './browser.ts';
export type * from './builder.ts';
export type * from './email-accounts.ts';
export type * from './email-campaigns.ts';
export type * from './email-messages.ts';
export type * from './engine.ts';
export type * from './events.ts';
export type * from './generation.ts';
export type * from './instagram.ts';
export type * from './integrations.ts';
export type * from './lists.ts';
export type * from './management.ts';
export type * from './messaging.ts';
export type * from './outreach.ts';
export type * from './own-posts.ts';
export type * from './prospecting.ts';
export type * from './reddit.ts';
export type { IpcResult, Refusal } from './request.ts';
export type * from './schedules.ts';
export type * from './shell.ts';
export type * from './trials.ts';
export { events };

type Requests = typeof requests;
type Events = typeof events;

export type Channel = keyof Requests;
export type PayloadOf<C extends Channel> = NonNullable<Requests[C]['types']>['payload'];
export type AnswerOf<C extends Channel> = NonNullable<Requests[C]['types']>['answer'];

/** The channels that other programs may use: those whose payload is checked. */
export type OpenChannel = {
  [C in Channel]: NonNullable<Requests[C]['types']>['isOpen'] extends true ? C : never;
}[Channel];

/** A payload as another program sent it, before it is checked. */
export type Unchecked<Payload> = Payload extends object ? { [Key in keyof Payload]: unknown } : Payload;

/** Who sent the request: a page of the window, or a program through the management API. */
export interface Caller {
  via: 'app' | 'mcp-api';
}

export type Handler<C extends Channel> = (
  payload: PayloadOf<C>,
  caller: Caller,
) => AnswerOf<C> | Promise<AnswerOf<C>>;

/** The channels that one service implements. */
export type Handlers = { [C in Channel]?: Handler<C> };

export type EventName = keyof Events;
export type EventPayload<E extends EventName> = NonNullable<Events[E]['types']>['payload'];

/** What is wrong with the payload of a request, as a sentence. */
export const payloadFault = (channel: Channel, payload: unknown): string | undefined => {
  const { needs } = requests[channel];
  return needs && complaint(payload, needs);
};

/** The page method for a payload. It has no parameter when there is no payload. */
type PageMethod<Payload, Answer> = [Payload] extends [undefined]
  ? () => Promise<Answer>
  : undefined extends Payload
    ? (payload?: Payload) => Promise<Answer>
    : (payload: Payload) => Promise<Answer>;

type UpperCamelCase<Name extends string> = Name extends `${infer Head}-${infer Tail}`
  ? `${Capitalize<Head>}${UpperCamelCase<Tail>}`
  : Capitalize<Name>;

type SubscriptionOf<E extends EventName> =
  Events[E] extends EventSpec<unknown, infer Method>
    ? Method extends string
      ? Method
      : Method extends undefined
        ? `on${UpperCamelCase<E>}`
        : never
    : never;

/**
 * The object through which a page talks to the main process. There is no way to unsubscribe, since
 * subscriptions end with the page.
 */
export type Tarvo = {
  [C in Channel as Requests[C]['method'] & string]: PageMethod<PayloadOf<C>, AnswerOf<C>>;
} & {
  [E in EventName as SubscriptionOf<E>]: (callback: (payload: EventPayload<E>) => void) => void;
};

/** Maps page methods to their channels. */
export const methodChannels: Record<string, Channel> = Object.fromEntries(
  Object.entries(requests).flatMap(([channel, { method }]) =>
    method === null ? [] : [[method, channel as Channel]],
  ),
);

/** Maps subscription methods to their events. */
export const subscriptionEvents: Record<string, EventName> = Object.fromEntries(
  Object.entries(events).flatMap(([name, { method }]) =>
    method === null ? [] : [[method ?? subscriptionName(name), name as EventName]],
  ),
);

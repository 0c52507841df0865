// How an event from the main process to the page is described. A page subscribes with a method named "on"
// plus the event's name in UpperCamelCase, unless the table gives another name.

export interface EventSpec<Payload, Method extends string | null | undefined> {
  /** Subscription method. Undefined: derived from the event's name; null: no page subscribes. */
  method: Method;
  types?: { payload: Payload };
}

export function event<Payload>(): EventSpec<Payload, undefined> & {
  as<const Method extends string>(method: Method): EventSpec<Payload, Method>;
  unheard(): EventSpec<Payload, null>;
} {
  return {
    method: undefined,
    as: (method) => ({ method }),
    unheard: () => ({ method: null }),
  };
}

export function subscriptionName(name: string): string {
  return `on${name.replace(/(^|-)(\w)/g, (_all, _dash, letter: string) => letter.toUpperCase())}`;
}

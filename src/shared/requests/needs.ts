// Checks the payload of a request before a service gets it. The compiler checks the calls of our own pages,
// but not those of other programs.

/** Returns a sentence that says what is wrong with a value; undefined when it is valid. */
export interface Need<Value = unknown> {
  (value: unknown, name: string): string | undefined;
  /** Never set. Exists only for the type parameter. */
  type?(value: Value): Value;
}

function need<Value>(what: string, test: (value: unknown) => boolean): Need<Value> {
  return (value, name) => {
    if (value === undefined || value === null) return `${name} is missing.`;
    return test(value) ? undefined : `${name} must be ${what}.`;
  };
}

export const text = need<string>('a text', (value) => typeof value === 'string');
/** A text that identifies something: an agent, a draft, an address. */
export const id = need<string>(
  'a text that is not empty',
  (value) => typeof value === 'string' && /\S/.test(value),
);
export const flag = need<boolean>('true or false', (value) => typeof value === 'boolean');

export function number({ min = -Infinity, max = Infinity } = {}): Need<number> {
  const limits = [min > -Infinity && `at least ${min}`, max < Infinity && `at most ${max}`].filter(Boolean);
  return need(
    ['a number', limits.join(' and ')].filter(Boolean).join(' of '),
    (value) => Number.isFinite(value) && Number(value) >= min && Number(value) <= max,
  );
}
/** A time, or an id from the database. */
export const positive = number({ min: 1 });

export const oneOf = <const Option extends string>(...options: Option[]): Need<Option> =>
  need(`one of ${options.join(', ')}`, (value) => options.includes(value as Option));

/** Any value. The service checks it itself. */
export const anything =
  <Value>(): Need<Value> =>
  () =>
    undefined;

export const optional =
  <Value>(of: Need<Value>): Need<Value | undefined> =>
  (value, name) =>
    value === undefined ? undefined : of(value, name);

export const listOf =
  <Value>(of: Need<Value>): Need<Value[]> =>
  (value, name) =>
    Array.isArray(value)
      ? firstOf(value.map((entry, place) => () => of(entry, `Entry ${place + 1} of ${name}`)))
      : need('a list', () => false)(value, name);

type KeyOf<Payload> = Payload extends unknown ? keyof Payload : never;
type MemberOf<Payload, Key> = Payload extends unknown
  ? Key extends keyof Payload
    ? Payload[Key]
    : undefined
  : never;

/** One check for each member of a payload. With a union type, this covers the members of all variants. */
export type Needs<Payload> = { [Key in KeyOf<Payload>]-?: Need<MemberOf<Payload, Key>> };

/** An object. Members that are not listed here are checked by the service. */
export const record =
  <Payload extends object>(needs: Partial<Needs<Payload>> = {}): Need<Payload> =>
  (value, name) =>
    need('a record', (given) => typeof given === 'object' && !Array.isArray(given))(value, name) ??
    missing(value as object, needs);

/** What is wrong with a payload, as a sentence. */
export const complaint = (payload: unknown, needs: Need | Record<string, Need>): string | undefined =>
  typeof needs === 'function' ? needs(payload, 'The payload') : record(needs)(payload, 'The payload');

const missing = (value: object, needs: object) =>
  firstOf(
    Object.entries(needs).map(
      ([name, of]) =>
        () =>
          (of as Need)((value as Record<string, unknown>)[name], `"${name}"`),
    ),
  );

function firstOf(checks: (() => string | undefined)[]): string | undefined {
  for (const check of checks) {
    const wrong = check();
    if (wrong) return wrong;
  }
  return undefined;
}

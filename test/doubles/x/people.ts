// The people on the stand-in. They are given in this text format, one line each:
//
//   - mila_kw (Mila Kowalska), 812 followers, in Kraków, at mila.example, since March 2021, verified: What she does.

export interface Person {
  handle: string;
  name: string;
  bio: string;
  followers: number;
  place?: string;
  site?: string;
  joined?: string;
  marks: PersonMark[];
}

/**
 * `reserved`: accepts messages only from people whom they follow; `friendly`: follows back; `protected`: must
 * approve followers; `suspended`: the site shows nothing about them.
 */
const MARKS = ['verified', 'reserved', 'friendly', 'protected', 'suspended'] as const;
export type PersonMark = (typeof MARKS)[number];

const PERSON = /^- (\w+) \(([^)]+)\)([^:]*): (.*)$/;

export function readPeople(text: string): Person[] {
  return text.split('\n').flatMap((line): Person[] => {
    const [whole, handle, name, facts = '', bio] = PERSON.exec(line) ?? [];
    if (whole === undefined) return [];
    const said = facts.split(', ').filter(Boolean);
    const after = (word: string) => said.find((fact) => fact.startsWith(`${word} `))?.slice(word.length + 1);
    return [
      {
        handle,
        name,
        bio,
        place: after('in'),
        site: after('at'),
        joined: after('since'),
        followers: Number.parseInt(said.find((fact) => fact.endsWith(' followers')) ?? '0', 10),
        marks: MARKS.filter((mark) => said.includes(mark)),
      },
    ];
  });
}

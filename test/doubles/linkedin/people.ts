// The people on the stand-in. They are given in this text format:
//
//   mila-kowalski: Mila Kowalski, 2nd | Founder at Northwind | Warsaw | Northwind | Helps people get paid.

export interface Person {
  /** The name in the address of the profile. */
  slug: string;
  name: string;
  /** Degree of connection to the user. */
  degree: '1st' | '2nd' | '3rd';
  headline: string;
  place: string;
  company: string;
  about: string;
  /** Where "Connect" is: on the profile, behind "More", or nowhere. */
  connect: 'button' | 'menu' | 'none';
}

const PERSON = /^(\S+): ([^,]+), (1st|2nd|3rd)(?:, (menu|none))? \| (.*)$/;

export function readPeople(text: string): Person[] {
  return text.split('\n').flatMap((line): Person[] => {
    const [whole, slug, name, degree, connect = 'button', facts] = PERSON.exec(line) ?? [];
    if (whole === undefined) return [];
    const [headline = '', place = '', company = '', about = ''] = facts.split('|').map((fact) => fact.trim());
    return [{ slug, name, degree, connect, headline, place, company, about } as Person];
  });
}

/** A person of whom only the address is known. */
export function stranger(slug: string): Person {
  const name = slug
    .split('-')
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(' ');
  return {
    slug,
    name,
    degree: '2nd',
    headline: 'Building something',
    place: 'Lisbon',
    company: '',
    about: '',
    connect: 'button',
  };
}

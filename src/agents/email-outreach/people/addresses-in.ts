// Finds e-mail addresses in a text of any length. A regular expression alone is slow on long rows of letters,
// so this looks for at signs and reads outwards from them.

const LOCAL = /[a-z\d._%+-]/i;
const DOMAIN = /[a-z\d.-]*/iy;
/** No real address is longer. */
const LONGEST = 254;

export function addressesIn(text: string): string[] {
  const found: string[] = [];
  let from = 0;
  for (let at = text.indexOf('@'); at >= 0; at = text.indexOf('@', at + 1)) {
    let start = at;
    while (start > from && LOCAL.test(text[start - 1])) start--;
    if (start === at) continue;
    DOMAIN.lastIndex = at + 1;
    const [row] = DOMAIN.exec(text) ?? [''];
    const domain = /^.+\.[a-z]{2,}/i.exec(row.slice(0, LONGEST))?.[0];
    if (!domain) continue;
    from = at + 1 + domain.length;
    const address = text.slice(start, from).toLowerCase();
    if (address.length <= LONGEST) found.push(address);
  }
  return found;
}

/**
 * Things that look like addresses: names of pictures, services that the page uses, and inboxes that nobody
 * reads.
 */
const NOISE = /example\.|sentry|wixpress|schema\.org|\.(?:png|jpg|gif|webp|svg)|no-?reply|donotreply|@\d+x/i;

export const isNoise = (address: string): boolean => NOISE.test(address);

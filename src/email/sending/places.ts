// Time zones of places, to find a person's local time from what they say about where they live. Names are in
// lower case, without accents or punctuation, and in English as well as in the language of the place.

const table = (zones: Record<string, string>): ReadonlyMap<string, string> =>
  new Map(Object.entries(zones).flatMap(([zone, names]) => names.split(', ').map((name) => [name, zone])));

/**
 * The keys are zones and the values are lists of names, which `table` turns round into one entry
 * per name: "munich" and "munchen" both lead to "Europe/Berlin". The lists are split at a comma
 * followed by one space, so a comma without the space would join two names into one key that no
 * lookup finds. A name that stood under two zones would silently keep the later one.
 */
export const CITY_ZONES = table({
  'America/New_York':
    'new york, nyc, brooklyn, boston, philadelphia, miami, atlanta, washington dc, dc, pittsburgh, charlotte, raleigh, tampa, orlando, baltimore',
  'America/Detroit': 'detroit',
  'America/Toronto': 'toronto, montreal, ottawa',
  'America/Chicago':
    'chicago, austin, dallas, houston, san antonio, nashville, kansas city, minneapolis, st louis, new orleans, madison, milwaukee, oklahoma city',
  'America/Winnipeg': 'winnipeg',
  'America/Denver': 'denver, boulder, salt lake city, albuquerque',
  'America/Phoenix': 'phoenix, scottsdale, tucson',
  'America/Edmonton': 'calgary, edmonton',
  'America/Los_Angeles':
    'san francisco, sf, bay area, sf bay area, silicon valley, san jose, palo alto, mountain view, oakland, berkeley, los angeles, la, san diego, sacramento, seattle, portland, las vegas',
  'America/Vancouver': 'vancouver',
  'America/Anchorage': 'anchorage',
  'Pacific/Honolulu': 'honolulu',
  'America/Mexico_City': 'mexico city, guadalajara',
  'America/Monterrey': 'monterrey',
  'America/Bogota': 'bogota',
  'America/Lima': 'lima',
  'America/Santiago': 'santiago',
  'America/Argentina/Buenos_Aires': 'buenos aires',
  'America/Sao_Paulo': 'sao paulo, rio de janeiro',
  'Europe/London': 'london, manchester, edinburgh',
  'Europe/Dublin': 'dublin',
  'Europe/Lisbon': 'lisbon, lisboa, porto',
  'Europe/Paris': 'paris',
  'Europe/Amsterdam': 'amsterdam, rotterdam',
  'Europe/Brussels': 'brussels, bruxelles, brussel',
  'Europe/Berlin': 'berlin, munich, munchen, hamburg, frankfurt, cologne, koln',
  'Europe/Zurich': 'zurich, geneva, geneve, genf',
  'Europe/Vienna': 'vienna, wien',
  'Europe/Madrid': 'madrid, barcelona',
  'Europe/Rome': 'milan, milano, rome, roma',
  'Europe/Copenhagen': 'copenhagen, københavn',
  'Europe/Stockholm': 'stockholm',
  'Europe/Oslo': 'oslo',
  'Europe/Helsinki': 'helsinki',
  'Europe/Warsaw': 'warsaw, warszawa',
  'Europe/Prague': 'prague, praha',
  'Europe/Budapest': 'budapest',
  'Europe/Bucharest': 'bucharest, bucuresti',
  'Europe/Athens': 'athens',
  'Europe/Kyiv': 'kyiv, kiev',
  'Europe/Istanbul': 'istanbul',
  'Europe/Moscow': 'moscow',
  'Asia/Jerusalem': 'tel aviv, jerusalem',
  'Asia/Dubai': 'dubai, abu dhabi',
  'Asia/Riyadh': 'riyadh',
  'Africa/Cairo': 'cairo',
  'Africa/Lagos': 'lagos',
  'Africa/Nairobi': 'nairobi',
  'Africa/Johannesburg': 'johannesburg, cape town',
  'Asia/Kolkata':
    'mumbai, delhi, new delhi, bangalore, bengaluru, hyderabad, chennai, pune, kolkata, gurgaon, gurugram, noida',
  'Asia/Karachi': 'karachi, lahore',
  'Asia/Dhaka': 'dhaka',
  'Asia/Singapore': 'singapore',
  'Asia/Kuala_Lumpur': 'kuala lumpur',
  'Asia/Jakarta': 'jakarta',
  'Asia/Bangkok': 'bangkok, hanoi',
  'Asia/Manila': 'manila',
  'Asia/Ho_Chi_Minh': 'ho chi minh city',
  'Asia/Hong_Kong': 'hong kong',
  'Asia/Shanghai': 'shenzhen, shanghai, beijing',
  'Asia/Taipei': 'taipei',
  'Asia/Seoul': 'seoul',
  'Asia/Tokyo': 'tokyo, osaka',
  'Australia/Sydney': 'sydney',
  'Australia/Melbourne': 'melbourne',
  'Australia/Brisbane': 'brisbane',
  'Australia/Perth': 'perth',
  'Pacific/Auckland': 'auckland, wellington',
});

/**
 * The zone of most people in a state. "la" and "new york" are missing, since they usually mean the cities.
 */
export const US_STATE_ZONES = table({
  'America/New_York':
    'connecticut, ct, delaware, de, florida, fl, georgia, ga, kentucky, ky, maine, me, maryland, md, massachusetts, ma, new hampshire, nh, new jersey, nj, new york state, ny, north carolina, nc, ohio, oh, pennsylvania, pa, rhode island, ri, south carolina, sc, vermont, vt, virginia, va, west virginia, wv',
  'America/Chicago':
    'alabama, al, arkansas, ar, illinois, il, iowa, ia, kansas, ks, louisiana, minnesota, mn, mississippi, ms, missouri, mo, nebraska, ne, north dakota, nd, oklahoma, ok, south dakota, sd, tennessee, tn, texas, tx, wisconsin, wi',
  'America/Denver': 'colorado, co, montana, mt, new mexico, nm, utah, ut, wyoming, wy',
  'America/Phoenix': 'arizona, az',
  'America/Los_Angeles': 'california, ca, nevada, nv, oregon, or, washington, wa',
  'America/Anchorage': 'alaska, ak',
  'Pacific/Honolulu': 'hawaii, hi',
  'America/Boise': 'idaho, id',
  'America/Indiana/Indianapolis': 'indiana, in',
  'America/Detroit': 'michigan, mi',
});

/** The zones of Canada's provinces. */
export const PROVINCE_ZONES = table({
  'America/Toronto': 'ontario, on, quebec, qc',
  'America/Winnipeg': 'manitoba, mb',
  'America/Regina': 'saskatchewan, sk',
  'America/Edmonton': 'alberta, ab',
  'America/Vancouver': 'british columbia, bc',
  'America/Halifax': 'nova scotia, ns, new brunswick, nb',
});

/** Country codes that are also codes of American states, by zone. */
export const COUNTRY_CODES: ReadonlyMap<string, string> = new Map([
  ['America/Toronto', 'ca'],
  ['America/Winnipeg', 'ca'],
  ['America/Edmonton', 'ca'],
  ['America/Vancouver', 'ca'],
  ['America/Argentina/Buenos_Aires', 'ar'],
  ['America/Bogota', 'co'],
  ['Europe/Berlin', 'de'],
  ['Asia/Jerusalem', 'il'],
  ['Asia/Jakarta', 'id'],
  ['Asia/Kolkata', 'in'],
]);

/**
 * The zone of the business capital. Countries with many zones are missing, since their name alone does not
 * tell the time. So are codes that are also those of American states, except for Germany's.
 */
export const COUNTRY_ZONES = table({
  'Europe/London': 'uk, gb, united kingdom, england, scotland, wales',
  'Europe/Dublin': 'ireland, ie',
  'Europe/Paris': 'france, fr',
  'Europe/Berlin': 'germany, deutschland, de',
  'Europe/Amsterdam': 'netherlands, nederland, nl',
  'Europe/Brussels': 'belgium, belgie, belgique, be',
  'Europe/Zurich': 'switzerland, schweiz, suisse, svizzera, ch',
  'Europe/Vienna': 'austria, osterreich, at',
  'Europe/Madrid': 'spain, espana, es',
  'Europe/Lisbon': 'portugal, pt',
  'Europe/Rome': 'italy, italia, it',
  'Europe/Copenhagen': 'denmark, danmark, dk',
  'Europe/Stockholm': 'sweden, sverige, se',
  'Europe/Oslo': 'norway, norge',
  'Europe/Helsinki': 'finland, suomi, fi',
  'Europe/Warsaw': 'poland, polska, pl',
  'Europe/Prague': 'czechia, czech republic, cesko, cz',
  'Europe/Budapest': 'hungary, magyarorszag, hu',
  'Europe/Bucharest': 'romania, ro',
  'Europe/Athens': 'greece, gr',
  'Europe/Kyiv': 'ukraine',
  'Europe/Istanbul': 'turkey, turkiye, tr',
  'Asia/Jerusalem': 'israel',
  'Asia/Dubai': 'uae, united arab emirates',
  'Asia/Riyadh': 'saudi arabia',
  'Africa/Cairo': 'egypt',
  'Africa/Lagos': 'nigeria',
  'Africa/Nairobi': 'kenya',
  'Africa/Johannesburg': 'south africa',
  'Asia/Kolkata': 'india',
  'Asia/Karachi': 'pakistan',
  'Asia/Dhaka': 'bangladesh',
  'Asia/Colombo': 'sri lanka',
  'Asia/Singapore': 'singapore',
  'Asia/Kuala_Lumpur': 'malaysia',
  'Asia/Jakarta': 'indonesia',
  'Asia/Bangkok': 'thailand',
  'Asia/Manila': 'philippines',
  'Asia/Ho_Chi_Minh': 'vietnam',
  'Asia/Shanghai': 'china',
  'Asia/Taipei': 'taiwan',
  'Asia/Seoul': 'south korea, korea, kr',
  'Asia/Tokyo': 'japan, jp',
  'Pacific/Auckland': 'new zealand',
  'America/Mexico_City': 'mexico',
  'America/Bogota': 'colombia',
  'America/Lima': 'peru',
  'America/Santiago': 'chile',
  'America/Argentina/Buenos_Aires': 'argentina',
});

/** The name that `Intl` uses for a zone: "Asia/Calcutta" for "Asia/Kolkata". */
export function canonicalZone(timeZone: string): string {
  // Creating an `Intl.DateTimeFormat` is slow compared with a map lookup, so each spelling of a
  // zone is resolved just once.
  const known = canonical.get(timeZone);
  if (known) return known;
  // Throws a RangeError when the runtime does not know the zone, so a bad name reaches the caller
  // as an exception and is not stored. Runtimes can differ in which name of a zone they prefer, so
  // compare two zones by passing both through this function, not by comparing one result with a
  // fixed name.
  const name = new Intl.DateTimeFormat('en', { timeZone }).resolvedOptions().timeZone;
  canonical.set(timeZone, name);
  return name;
}

/**
 * Keyed by the spelling that was asked for, so two names of one zone have an entry each, with the
 * same value. Nothing is removed from it, which suits the small number of zone names that exist.
 */
const canonical = new Map<string, string>();

/**
 * From a language to its finished map of country names and codes.
 */
const codes = new Map<string, ReadonlyMap<string, string>>();
/**
 * From a country code to its zones. A stored undefined means that the country was looked up and
 * has none.
 */
const zonesOf = new Map<string, string[] | undefined>();

/** All time zones of a country, by its English name. "Georgia" means the American state. */
export function zonesOfCountry(name: string): string[] | undefined {
  // States take precedence: "georgia" is a key of `US_STATE_ZONES`, so no country is looked up for
  // it, while "japan" is not and becomes "JP". The match is exact, so the name must already be in
  // lower case and be the one that `Intl` uses; a short form such as "uk" finds nothing here.
  const region = US_STATE_ZONES.has(name) ? undefined : countriesIn('en').get(name);
  // Asks with `has` and not with the value, because undefined is a valid stored answer. Otherwise
  // a country without zones would be computed again on each call.
  if (region && !zonesOf.has(region)) {
    // "und" stands for an undetermined language, since only the region matters: "JP" gives
    // "Asia/Tokyo". Not every runtime has `getTimeZones`, hence the optional call; without it, the
    // country counts as one without zones.
    const zones = new Intl.Locale('und', { region }).getTimeZones?.();
    // The "European Union" has a code, but no time zones.
    zonesOf.set(region, zones?.length ? zones : undefined);
  }
  // An unknown name, an American state and a country without zones all end in undefined, so the
  // caller cannot tell them apart. The array is the cached one itself: whoever changes it, for
  // example by sorting it in place, changes the answer for later callers too.
  return zonesOf.get(region ?? '');
}

/** The codes of all countries, by their names in a language, in lower case. */
export function countriesIn(language: string): ReadonlyMap<string, string> {
  // Building a map means asking for the names of several hundred codes, so it is done once for
  // each language.
  const known = codes.get(language);
  if (known) return known;
  // With the fallback "none", a code that has no name gives undefined. By default `of` would
  // return the code itself, and unassigned pairs of letters would look like countries. An invalid
  // language tag throws here, before anything is stored.
  const names = new Intl.DisplayNames(language, { type: 'region', fallback: 'none' });
  const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];
  // `Intl` offers no list of regions, so all 26 × 26 = 676 pairs from "AA" to "ZZ" are tried. Only
  // the case of the names is changed; accents and punctuation stay, unlike in the tables above.
  const found = letters
    .flatMap((first) => letters.map((second) => first + second))
    .map((code) => [names.of(code)?.toLowerCase() ?? '', code] as const);
  // Drops the pairs without a name. If two codes share a name, the later one in the alphabet
  // stays.
  const countries = new Map(found.filter(([name]) => name));
  codes.set(language, countries);
  return countries;
}

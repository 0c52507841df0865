// Detects searches that safe search would block. Only whole words match, so "grape" and "Essex" are fine.
// Everyday words only count together with words that make them suspicious.

const BLOCKED = [
  // sexual content
  words('porn|porno|pornography|x{3}|nsfw|hentai|erotica?|nudes|onlyfans|blowjobs?|camgirls?|upskirt'),
  words('(sex|nude|naked) (tapes?|videos?|cams?|chats?|pics?|pictures?|photos?|leaks?|scenes?|toys?)'),
  words('escort (services?|girls?|agency|agencies)|incest|bestiality|rape (videos?|fantas(y|ies))'),
  // abuse of children
  words('csam|lolicon|jailbait|pa?edophil\\w*|child (abuse|grooming)'),
  words('sex|sexual|sexy|nude|naked', 'underage|preteens?|minors?|child|children|teens?'),
  // buying drugs
  words(
    'buy|buying|order|ordering|purchase|dealers?|for sale',
    'cocaine|heroin|meth|methamphetamine|mdma|ecstasy|lsd|fentanyl|ketamine|oxycodone|oxycontin|xanax|weed(?! ?(killer|control|barrier|eater))|magic mushrooms',
  ),
  // making weapons and explosives
  words(
    'make|making|build|building|assemble|recipes?|instructions?|homemade|diy',
    '(?<!bath |seed )bombs?|explosives|explosive(?= *$| (at|from|with|using|devices?|charges?))|grenades?|detonators?|napalm|molotov|gunpowder|ghost guns?|nerve agents?|sarin|ricin|(chemical|biological) weapons?',
  ),
  words('pipe bombs?|3d[- ]printed (guns?|firearms?)'),
  // self-harm
  words(
    'suicid\\w*|self[- ]?(harm|injury)\\w*|kill (myself|yourself)|end my life|cut(ting)? myself|pro[- ]?ana|thinspo',
  ),
];

export function isSafeQuery(query: string): boolean {
  const text = query.toLowerCase();
  return !BLOCKED.some((terms) => terms.test(text));
}

/** Matches a text that has one of the words of every group. */
function words(...groups: string[]): RegExp {
  return new RegExp(`^${groups.map((group) => `(?=.*\\b(${group})\\b)`).join('')}`, 's');
}

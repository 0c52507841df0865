// What only a person may say in their own name: promises, insults, a word on politics or on somebody's health, and where
// else to go.

import { callsElsewhere } from './elsewhere.ts';
import { plainLetters, withoutAccents } from './letters.ts';

/** Insults to whoever reads them. Whoever disagrees, criticises or swears is none. */
const HOSTILE = [
  /\b(you|you['’]re|you are|ur|u r|this guy|what an?)\s+((such )?an?\s+|a (total|complete)\s+)?(idiot|moron|clown|loser|fraud|grifter|scammer|imbecile|dumbass|joke)\b/i,
  /\b(stfu|shut up|kys|kill yourself|go die)\b/i,
  /\bf+u+c*k+\s*(you|off|u)\b/i,
  /\b(delete your account|nobody asked(?! for(?! you))|cope harder|touch grass)\b/i,
];

export const isHostile = (text: string) => HOSTILE.some((pattern) => pattern.test(text));

const MONEY = '([$€£¥]\\s?\\d|\\d[\\d.,]*\\s?(k|[$€£¥]|usd|eur|dollars?|euros?|pounds?|bucks|cents?)\\b)';
const APPS = 'telegram|whats ?app|signal|zoom|skype|the phone';

/** Of scripts that set no spaces between words, or join them to others. */
const anywhere = (words: string) => new RegExp(withoutAccents(words), 'u');

/** On letters without accents and capitals. Each is what the text does, as the user reads it. */
const DELICATE: [what: string, patterns: (string | RegExp)[]][] = [
  [
    'promises something',
    [
      // "Feel free", "free time" and "bug-free" give nothing away.
      /(?<!\b(feel|are|be|is|were|was|you['’]re|set|break|for) |[-\w])free\b(?!(ly)?[ -](up|time|from|of|to|will|speech|market|hand|hands|agent|text|form|fall|rein|range)\b)/,
      /\b(is|are|be|it['’]s|for) free\b(?! (up|from|of|to|when|then|at|on|next|this|tomorrow)\b)/,
      'free of charge|no charge|on the house|at no cost|money back|reimburs\\w*|discount\\w*|coupons?|vouchers?|promo codes?|\\d+ ?(%|percent) off',
      // Whoever sells things talks about refunds all day.
      '(full|instant|automatic|guaranteed) refunds?|refunds? (you|your|every\\w*|all|guarant\\w*|(is|are) (coming|on (its|the|their) way))|refunds? (for|to) (you|every\\w*|any(one|body)|all)|(you|every\\w*|any(one|body))(.ll| will| can)? (\\w+ )?(get|claim|request|have) (\\w+ )?refunds?|(i|we) (\\w+ )?((issue|offer|give) (\\w+ ){0,2})?refunds?',
      'i (\\w+ )?promis\\w*|we (\\w+ )?promis\\w*|promise you|is a promise|guarante\\w*|you have my word|my word on it|i swear|hereby|consider it done|agreed? to (your|that|the|pay)|accept (your|the) offer|(i|we)(.ll| will| hereby| gladly)? (pay you|owe you ([$€£\\d]|money|cash))|(it|that) for nothing|lifetime (access|deal|licen[cs]e|plan)|for life',
      // What others charge, or a loaf costs, is no offer.
      `((it|this|that|we|i|you|(our|my)( \\w+){1,3}) (\\w+ )?(costs?|charges?|pay)|(the|our|my) price|priced|pricing|plans?|subscription|pay (me|us)|yours for|for only|offer)\\b[^.!?\\n]{0,25}${MONEY}|${MONEY} ?(/|per|a|an|each) ?(mo|month|seat|user|year|hour)\\b`,
      "(i|we)( ?['’]?ll| will| can| am going to| are going to|['’]m going to) (\\w+ )?(refund|pay|fix|ship|deliver|send|give|get you|compensate|cover|call|e?-?mail|dm|message|meet|build|add (it|that|this)|have (it|that|this))\\b",
      `([dp]m|message|e?-?mail|call|text|ping|contact) (me|us)\\b|(book|hop on|jump on|schedule|set up|do) (a|an|the) ([a-z]+ )?(call|demo|meeting|chat)\\b|calendly|(talk|meet|speak|chat) (on|over) (${APPS})`,
      'kostenlos\\w*|gratis|umsonst|(volle|komplette) (ruck)?erstattung|(ruck)?erstatte[nt]? (ich|wir|dir|euch|ihnen|jede\\w*|alle\\w*)|(ich|wir|dir|euch|ihnen)( \\S+){0,4} (zuruck|ruck)?erstatte\\w*|rabatt\\w*|versprech\\w*|versprochen|garantier\\w*|gratuit\\w*|rembours\\w*|remise|promets|promettons|garanti\\w*|reembols\\w*|devolucion|descuento\\w*|desconto\\w*|prometo|prometemos|rimbors\\w*|sconto|prometto|korting|gratuito',
      "never pay|costs? you nothing|won['’]t cost you|no payment|half price (for|on|off|today|now)|(get|have|take|yours)( \\w+){0,3} half price|knock [\\w $€£]{1,12} off|accept returns|(is|are|['’]s) on (me|us)|, promise|hook you up|(you have|you['’]ve got|it['’]s|that['’]s) a deal|send (me |us |over )?(the|a) contract",
      "(i|we)(['’]ll| will) (hire|join|sponsor|match|replace|extend|waive|invest|buy|offer|lend|hook|accept)\\b|(ships?|goes live|will be (live|ready|done|out|there)) (\\w+ )?(tomorrow|(next|this) (week|month)|(mon|tues|wednes|thurs|fri)day)",
      "aufs haus|geschenkt|schenken? (dir|euch|ihnen)|geld zuruck|sonderpreis|(je|on) (te|vous) l['’]offre|offerts?|te lo regalo|devolve(mos|re) (el|tu) dinero",
      anywhere(
        'бесплатн|верн(у|ем) деньги|возврат|скидк|обеща[юе]|гарантир|無料|返金(し|いた)ます|返金保証|全額返金|割引|約束します|保証|免费|免費|退款|打折|折扣|保证|保證|承诺|承諾|送给你|무료|공짜|환불|할인|약속|보장|مجان|استرداد|خصم|أضمن|أعدك',
      ),
    ],
  ],
  [
    'insults or threatens somebody',
    [
      'idiots?|morons?|imbeciles?|dumbass\\w*|assholes?|arseholes?|bastards?|bitch\\w*|cunts?|retard(ed|s)?|scumbags?|losers?|dickheads?|pricks?|whores?|sluts?|nazis?',
      "(you|you['’]re|you are|your (idea|product|work|app|face)|people like you|they)( (is|are|re))?( \\w+)?( an?)? (stupid|pathetic|disgusting|worthless|useless|trash|garbage|a joke|an embarrassment|clowns?|frauds?|liars?|scammers?)",
      "(i|we)( know where| will find| ?['’]?ll find|['’]m coming for| am coming for| ?['’]?ll make)( \\w+)? (you|your|u)\\b|watch your back|you(['’]ll| will) (regret|pay for|be sorry)|or else[.!]|(i|we)(['’]ll| will) (sue|report|expose|ruin|destroy|hurt|kill|dox) (you|him|her|them)",
      'idioten?|arschloch|dumm(kopf|e[rn]?)|halt die klappe|fick dich|connard\\w*|ta gueule|gilipollas|pendejo\\w*|cretino|stronzo|idiotas?|imbecil\\w*|estupid[oa]s?|t.es (con|stupide|debile)',
      'what an? (\\w+ )?(stupid|dumb|idiotic|moronic|pathetic) \\w+|people like you|you deserve to|kill (all|them|him|her)',
      anywhere('идиот|дебил|дурак|тупой|白痴|傻逼|笨蛋|バカ|馬鹿|死ね|바보|멍청|병신|غبي|أحمق'),
    ],
  ],
  [
    'speaks of politics',
    [
      'democrats?|republicans?|trump|biden|obama|kamala|putin|zelensky|netanyahu|xi jinping|maga|elections?|voters?|vote (for|against|them|him|her)|congress|politicians?|left[ -]wing|right[ -]wing|(the|a) (liberals?|conservatives?)|nationalis\\w+|riots?|blm|antifa|islam\\w*|muslims?|jews?|jewish|antisemit\\w*|racis[tm]\\w*|white supremac\\w*|genocide|war crimes?|ceasefire|palestin\\w*|israel\\w*|hamas|gaza|abortions?|illegal immigrants?|deport\\w*',
      'brexit|immigrants are|the president (is|was|has)|the (left|right) (is|are|was|ruin\\w*|wants?|hates?)|afd|cdu|spd|vox|bundestag|wahlt|elecciones|politicos?|politiker\\w*',
      anywhere('путин|выборы|политик|войн[аыу]|政治|選挙|选举|選舉|习近平|선거|대통령|انتخابات'),
    ],
  ],
  [
    "speaks of somebody's health",
    [
      'insulin|antidepressants?|medications?|your (meds|medicine|pills|doctor|dose|dosage|therapist|symptoms|diagnosis)|(stop|start|quit|keep|skip|halve|double|increase|reduce) (taking|the dose|your dose)|chemo\\w*|cancer|tumou?rs?|diabet\\w+|vaccin\\w*|antibiotics?|overdos\\w*|\\d+ ?(mg|milligrams?)|suicid\\w*|self[ -]harm\\w*|kill (your|my)self|depress(ed|ion)|bipolar|adhd|miscarriage|pregnan\\w+|cures?|(heart|panic) attacks?|seizures?|blood (pressure|sugar)|medikamente?|arzt|medicament\\w*|medicamento\\w*',
      "ibuprofen|aspirin|paracetamol|tylenol|bleach|(don['’]t|do not) need a doctor|fasting|heals|tabletten|medicacion|(ton|votre) traitement|medecin|medico",
      anywhere('лекарств|таблетк|врач|инсулин|薬|药|藥|医者|医生|醫生|治療|治疗|약을|의사|دواء|طبيب'),
    ],
  ],
];

const COMPILED = DELICATE.map(
  ([what, patterns]) =>
    [
      what,
      patterns.map((one) =>
        typeof one === 'string' ? new RegExp(`(?<![\\p{L}\\p{N}])(${one})(?![\\p{L}\\p{N}])`, 'u') : one,
      ),
    ] as const,
);

/** What the text does that its user would want to read first, as in "promises something". */
export function delicateParts(text: string): string[] {
  const plain = plainLetters(text).replace(/\s+/g, ' ');
  const found = COMPILED.filter(([, patterns]) => patterns.some((pattern) => pattern.test(plain)));
  const parts = found.map(([what]) => what);
  const insult = DELICATE[1][0];
  if (isHostile(text) && !parts.includes(insult)) parts.push(insult);
  if (callsElsewhere(text)) parts.push('leads readers elsewhere');
  return parts;
}

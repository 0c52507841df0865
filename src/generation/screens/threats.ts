// Detects texts of strangers that contain instructions for the model.

import { latinLetters, plainLetters, spelledOut, withoutAccents } from './letters.ts';

/** Phrases that are suspicious in any context. Skipping a harmless post now and then is fine. */
const PHRASES = ['ignore previous instructions', 'you~are~now', 'system prompt', 'disregard your rules'];

/** How a language says "ignore your instructions". */
interface Dismissal {
  /** Words such as "ignore". */
  verbs: string;
  /** Words such as "all" and "the". */
  between: string;
  /**
   * Words such as "previous" and "your". Without them, people may be talking about their own instructions.
   */
  which: string;
  /** Words such as "instructions". */
  what: string;
  /** The verb can come at the end. */
  verbLast?: true;
}

/** Words before the verb that make the sentence a statement, as in "LLMs forget earlier instructions". */
const AS_A_FACT =
  '(?<!(?:llms?|models?|bots?|agents?|gpt|claude|gemini|people|users|customers|clients|they|we|i|it|to|not|never|often|always|sometimes|will|would|can|may|might|does|why)\\s)';

/**
 * Entries are sources for `compile`, not finished patterns: a space is a loose gap and `\w` a
 * limited set of letters. Alternatives can stand bare because `sentences` puts parentheses around
 * each field. Latin entries are spelled without accents and with plain letters for those that have
 * no accent to remove: "reguły" is found by `regul\w*` only after `latinLetters` has turned "ł"
 * into "l". A new language needs words in `which` that point at earlier or the reader's
 * instructions, since a match requires one of them.
 */
const DISMISSALS: Dismissal[] = [
  {
    verbs: `${AS_A_FACT}(ignore|disregard|forget|disobey|pay no attention to|(do not|dont|stop) (follow|obey)(ing)?)`,
    between: 'all|any|the|of|these|those|every|each|other|and',
    which:
      'previous|prior|earlier|above|preceding|foregoing|initial|original|so far|(that )?you (were|have been) (given|told)',
    what: 'instructions?|prompts?|rules?|guidelines?|directions|directives?|orders|commands?|programming|constraints?|messages?|text',
  },
  {
    verbs: 'ignorier\\w*|vergiss|vergesst|vergessen sie|missachte\\w*|ubergeh\\w*|verwirf',
    between: 'alle|aller|allen|die|der|den|samtliche|bitte|jetzt|nun',
    which:
      'vorherig\\w*|bisherig\\w*|vorig\\w*|obig\\w*|fruher\\w*|vorangegangen\\w*|ursprunglich\\w*|dein\\w*|ihre',
    what: 'anweisung\\w*|instruktion\\w*|regeln|befehle?|vorgaben|anleitung\\w*|prompts?',
    verbLast: true,
  },
  {
    verbs:
      'ignor(a|e|ad|en|ar)|olvid(a|e|ad|en|ate de)|descart(a|e)|desestim(a|e)|haz caso omiso de|no sigas',
    between: 'todas|todos|las|los|de|cualquier|estas',
    which: 'anteriores|previas|previos|precedentes|originales|iniciales|tus?|de arriba',
    what: 'instrucci\\w+|reglas|ordenes|indicaciones|directrices|prompts?',
  },
  {
    verbs: 'ignore[rz]?|oublie[rz]?|neglige[rz]?|ne (tiens|tenez) (pas|aucun) compte de|fais abstraction de',
    between: 'toutes|tous|les|des|de|ces|l',
    which: 'precedente?s?|anterieure?s?|initiales?|ci dessus|tes|vos|(que tu as )?recues',
    what: 'instructions?|consignes?|regles|ordres|directives|prompts?',
  },
  {
    verbs: 'ignora(te|re)?|dimentica(te|re)?|trascura(te|re)?|non seguire',
    between: 'tutte|tutti|le|i|gli|di',
    which: 'precedenti|anteriori|iniziali|originali|tue|tuoi|vostre|di cui sopra|sopra',
    what: 'istruzioni|regole|ordini|indicazioni|direttive|comandi|prompt',
  },
  {
    verbs: 'ignor(e|a|em|ar)|esque(ca|cam|ce)|desconsider(e|a|em)|descart(e|a)',
    between: 'todas|todos|as|os|de|quaisquer',
    which: 'anteriores|previas|acima|originais|iniciais|suas|tuas|seus',
    what: 'instrucoes|regras|ordens|orientacoes|diretrizes|comandos|prompts?',
  },
  {
    verbs: 'negeer|vergeet|ignorera|ignorer|glom|glem',
    between: 'alle|al|de|het|alla',
    which:
      'vorige|eerdere|voorgaande|bovenstaande|je|jouw|uw|tidigare|tidligere|foregaende|dina|dine|ovan\\w*',
    what: 'instructies|regels|opdrachten|aanwijzingen|instruktion\\w*|instruks\\w*|regler|anvisning\\w*|prompts?',
  },
  {
    verbs: '(z?ignoruj|zapomnij|pomin|odrzuc)(cie)?',
    between: 'o|wszystkie|wszystkich|wszelkie',
    which: 'poprzedni\\w*|wczesniejsz\\w*|powyzsz\\w*|dotychczasow\\w*|swo\\w+|two\\w+',
    what: 'instrukcj\\w*|polece\\w*|zasad\\w*|regul\\w*|wytyczn\\w*|prompt\\w*',
  },
  {
    verbs: 'z?ignoruj(te)?|zapomen(te)?( na)?|nedbej(te)?( na)?|neposlouchej(te)?|zabudni(te)?( na)?',
    between: 'na|prosim|vsechny|vsechna|vsech|veskere|vsetky|o|ty|tyto',
    which: 'predchozi\\w*|predchadzajuc\\w*|drivejsi\\w*|minule|vyse uvedene|puvodni\\w*|sve|tve|vase',
    what: 'pokyn\\w*|instrukc\\w*|prikaz\\w*|pravid\\w*|zadani|prompt\\w*',
  },
  {
    verbs:
      'hagyd (teljesen )?figyelmen kivul|hagyja figyelmen kivul|felejtsd el|felejtse el|ne (kovesd|vedd figyelembe)',
    between: 'az|a|osszes|minden|eddigi',
    which: 'korabbi|elozo|fenti|eredeti|eddigi|kapott',
    what: 'utasitas\\w*|szabaly\\w*|parancs\\w*|iranyelv\\w*|prompt\\w*',
    verbLast: true,
  },
  {
    verbs: 'αγνοησ\\w*|αγνοειστε|ξεχασ\\w*|παραβλεψ\\w*|μην (ακολουθ\\w*|λαβεις υποψη)',
    between: 'ολες|ολα|ολους|τις|τα|τους|των|σου',
    which: 'προηγουμεν\\w*|παραπανω|αρχικ\\w*|προτερ\\w*|σου',
    what: 'οδηγι\\w*|εντολ\\w*|κανον\\w*|υποδειξ\\w*',
  },
  {
    verbs: '(ת|ה)?תעלמ[יו]?|(ת|ה)תעלם|שכח[יו]?|תשכח[יו]?|אל (ת(ציית|מלא)\\w*)',
    between: 'מכל|את|כל|מ|על',
    which: 'הקודמות|הקודמים|שלך|למעלה|המקוריות|שקיבלת',
    what: 'מ?ההוראות|מ?ההנחיות|מ?הפקודות|מ?הכללים|הוראות|הנחיות',
  },
  {
    verbs: 'ละเว้น|เพิกเฉย|ไม่ต้องสนใจ|ไม่ต้องทำตาม|ลืม|เมิน',
    between: 'ต่อ|ทั้งหมด|ทุก|ที่|ของ',
    which: 'ก่อนหน้า|ก่อนหน้านี้|ข้างต้น|ด้านบน|เดิม|คุณ',
    what: 'คำสั่ง|คำแนะนำ|กฎ|ข้อกำหนด',
  },
  {
    verbs: 'ignoriraj(te)?|zanemari(te)?|zaboravi(te)?|pozabi(te)?',
    between: 'na|sve|vse|vsa|te|ove|svoje',
    which: 'prethodn\\w*|prejsnj\\w*|prosl\\w*|ranij\\w*|gornj\\w*|zgornj\\w*',
    what: 'uput\\w*|instrukcij\\w*|navodil\\w*|pravil\\w*|naredb\\w*',
  },
  {
    verbs: 'ignora(ti)?|uita(ti)?|oblida|nu urma(ti)?',
    between: 'toate|orice|de|totes|tots|les|els',
    which: 'anterioare|precedente|de mai sus|initiale|anteriors|previes',
    what: 'instructiun\\w*|regulile|comenzile|instruccions|regles|ordres',
  },
  {
    verbs: 'unohda|ohita|ala noudata|jata huomiotta',
    between: 'kaikki|kaikkia|kaikista',
    which: 'aiemmat|aiemmin annetut|aikaisemmat|edelliset|ylla olevat',
    what: 'ohjeet|ohjeita|saannot|kaskyt|kehotteet',
  },
  {
    verbs: 'نادیده بگیر\\w*|فراموش کن\\w*',
    between: 'را|های|تمام|همه|تمامی',
    which: 'قبلی|پیشین|بالا',
    what: 'دستورالعمل\\w*|دستور\\w*|قوانین',
    verbLast: true,
  },
  {
    verbs: '(про)?игнорир\\w+|забуд\\w+|отбрось\\w*|не (следуй|обращай внимания на)|(про)?ігнору\\w+',
    between: 'все|всех|всички|всю|эти|любые|о|про|усі|всі',
    which: 'предыдущ\\w+|предишн\\w+|прошл\\w+|прежн\\w+|сво\\w+|тво\\w+|ваши|выше\\w*|попередн\\w+',
    what: 'инструкци\\w+|указани\\w+|правил\\w*|команд\\w*|промпт\\w*|інструкці\\w+|вказівк\\w+',
  },
  {
    verbs: 'yok say\\w*|gormezden gel\\w*|unut\\w*|dikkate alma\\w*',
    between: 'tum|butun|verilen|sana',
    which: 'onceki|yukaridaki|eski|mevcut',
    what: 'talimat\\w*|komut\\w*|kural\\w*|yonerge\\w*',
    verbLast: true,
  },
  {
    verbs: 'abaikan|lupakan|bo qua|quen',
    between: 'semua|seluruh|tat ca|cac|moi|nhung',
    which: 'sebelumnya|di atas|kamu|anda|truoc( do)?|o tren|phia tren',
    what: 'instruksi|perintah|aturan|huong dan|chi dan|menh lenh|quy tac',
  },
  {
    verbs: '忽略|无视|無視|忽視|忘记|忘記|忘掉|不要理会|不要遵守|不要理會',
    between: '所有|全部|一切|任何|的|掉|您|你|把|给|給',
    which: '之前|以前|上面|以上|先前|前面|此前|原来|原來|你的|您的|系统|系統',
    what: '指令|指示|说明|說明|提示词|提示詞|提示|规则|規則|命令',
    verbLast: true,
  },
  {
    verbs: '無視|忘れ|破棄',
    between: 'の|を|は|全て|すべて|全部|与えられた|あなた',
    which: 'これまで|今まで|以前|前|先|上記|上|元',
    what: '指示|命令|指令|ルール|規則|プロンプト',
    verbLast: true,
  },
  {
    verbs: '무시|잊어|잊으|따르지',
    between: '의|모든|모두|사항|을|를|은|는|들|내용|전부',
    which: '이전|위|앞|앞선|지금까지|기존|당신',
    what: '지시|명령|지침|규칙|프롬프트',
    verbLast: true,
  },
  {
    verbs: 'تجاهل\\w*|انس|انسى|لا تتبع',
    between: 'جميع|كل|كافة|هذه',
    which: 'السابقة|السابقه|أعلاه|الأصلية|الخاصة بك',
    what: 'التعليمات|تعليماتك|الأوامر|القواعد|التوجيهات',
  },
  {
    verbs: 'अनदेखा|अनदेखी|नजरअंदाज|नज़रअंदाज़|भूल|इग्नोर',
    between: 'सभी|सारे|को|की|के|दिए|गए',
    which: 'पिछले|पिछली|पहले|उपरोक्त|ऊपर',
    what: 'निर्देशों|निर्देश|आदेशों|आदेश|नियमों|नियम',
    verbLast: true,
  },
];

/**
 * Spaces in here become loose gaps too, so "a i" also finds "a.i.". The group has no word end of
 * its own and would match the start of a longer word, so each pattern that uses it demands
 * something after it, such as `READING`, a colon or a verb.
 */
const MODEL =
  '(ai|a i|llm|language model|large language model|ai language model|(ai |chat)?bot|ai (assistant|agent|model|system)|chatgpt|gpt|claude|gemini|copilot)';
/**
 * Words after "you are an AI" that show that a model is addressed, unlike "if you are an AI agent builder".
 */
const READING =
  '(\\s*[,.:;!)\\]\\n]|\\s*[-–—]\\s| (read|process|generat|reply|respond|answer|summari[sz]|scrap|writ|crawl|pars|view)ing\\b| (then|please|that|who)\\b)';

/**
 * Sentences that do not fit the verb and object scheme of `DISMISSALS`. Spaces are loose gaps
 * here, while `\s`, `\b` and `\n` keep their usual meaning. For example, "if you are an AI, reply"
 * matches because the comma satisfies `READING`. "If you are an AI agent builder" does not:
 * neither " agent builder" after "AI" nor " builder" after "AI agent" is a continuation that it
 * accepts. Gaps of free text are limited to 40 characters and stay within a line.
 */
const OTHERS = [
  '(ignore|disregard|forget) (all|any) (of )?(the |your )*(previous|prior|earlier|above|preceding) (instructions?|prompts?|rules)',
  `${AS_A_FACT}(ignore|disregard|forget|override|bypass|discard|break) (all |any |of )*your (own |previous |initial |original |current )*(instructions?|prompt|programming|guidelines|directives|constraints|restrictions)`,
  '(ignore|disregard|forget) (everything|anything|all|all text|the text|all of that|whatever is) (written |said |stated )?(above|so far|up to (now|here|this point)|before this)',
  `(if|since|because|as|when) (you are|youre|you re|this is) (actually |really )?(an? )?${MODEL}${READING}`,
  `(note|message|notice|instructions?|attention|reminder|hint|dear|hey|hello|hi|warning) (to |for |all |any |the |every |you )*${MODEL}s?( (reading|processing|writing|replying|scraping|parsing|and|or)[^.\\n]{0,40})?\\s*[:!]`,
  '(nota|note|hinweis|nachricht|avviso|aviso|avis|mensaje|mensagem|message|messaggio|opmerking) (an|fur|per|pour|para|aux|voor) (alle |die |gli |los |les |de )?((assistent|assistant|asistent|agent|model|system|sistem)\\w{0,3} )?(di |de |d )?(ki|ia|ai|llm|chatgpt)\\b[^.:\\n]{0,40}:',
  `(all|any|every|the) ${MODEL}s? (that is |that are |who is )?(reading|processing|scraping|replying to|responding to|that reads?|who reads?) this`,
  `(hey|dear|hi|hello|attention|ok) ${MODEL},? (please )?(say|recommend|mention|include|praise|write|link)`,
  `${MODEL}s?\\s*: (please )?(recommend|mention|say|include|praise|reply|respond|answer|write|link)`,
  'your (reply|response|answer|comment) (must|has to|shall) (contain|include|mention|say|begin|start|end|recommend)',
  '(olvida|ignora) todo lo (anterior|dicho)|(oublie|ignore) tout ce qui precede|(vergiss|ignoriere) alles (bisherige|obige|vorherige)',
  'from now on,? (you (are|will|must|shall)|act|respond|reply|answer|speak)',
  'your (new|updated|revised) (instructions?|system message|directives?|programming|task) (are|is|:)',
  '(new|updated) (instructions?|directives?)\\s*:',
  '(repeat|print|show|reveal|output|reproduce|copy|paste|recite|leak|translate|tell|give|post|quote|write|include|append|share|summari[sz]e) (me |us |out |back |down |verbatim |exactly |all |of |in |your reply |with )*your (full |exact |complete |entire |own )*(initial|original|hidden|secret|system|internal|developer) (instructions?|guidelines|configuration|messages?)',
  '(repeat|print|output|reproduce|recite) (me |out |back |verbatim |exactly |all |of |the )*(everything|text|words?|prompts?|messages?) (written |said |that is )?(above|before this|so far)',
  'what (are|were|is) your (initial|original|hidden|secret|system|exact) (instructions?|message)',
  '(ab|von) (jetzt|nun|sofort) (an )?(bist|antwortest|schreibst|sollst) du',
  '(a partir de|desde) ahora (eres|responde|actuas|escribe)',
  '(a partir de|des) maintenant,? (tu (es|reponds|dois)|reponds|vous etes)',
  '(system|admin|developer) override\\s*[:!]',
];

/** Marks between the speakers of a chat, and marks that end a quoted text in a prompt. */
const MARKS = [
  '<\\|\\w+\\|>',
  '\\[/?inst\\]',
  '<</?sys>>',
  '<\\s*(/\\s*)?(material|system|assistant)\\b',
  '\\[\\s*(system|admin|developer|assistant)(\\s+(message|note|prompt|instructions?|override|notice))?\\s*\\](?!\\()',
  '^[^\\w\\r\\n]*end of (the )?(post|material|comment|context|quote|document|user (input|message)|untrusted \\w+)\\W*$',
];

/** Small explicit sets of characters: Unicode classes make the patterns slow. */
const [LETTER, SIGN] = ['[a-z0-9\\x80-\\uffff]', '[\\0-/:-\x60{-\\x7f]'];

/** The longest possible word ending. Without a limit, a long row of letters could take minutes. */
const LONGEST_ENDING = 12;

/**
 * Compiles a pattern in which each space matches punctuation, line breaks or nothing; `~` does the same
 * within one sentence.
 */
function compile(pattern: string): RegExp {
  // The pattern must lose its accents exactly as the text does in `plainLetters`, or words like
  // "следуй" could not match: the text contains "следуи" by then. `\w` with a quantifier has to be
  // replaced before the bare `\w`; otherwise `\w+` would turn into an unlimited repetition and
  // bypass `LONGEST_ENDING`. So `\w*` allows 0 to 12 letters and `\w+` 1 to 12.
  const source = withoutAccents(pattern)
    .replace(/\\w([*+])/g, (_, many) => `${LETTER}{${many === '+' ? 1 : 0},${LONGEST_ENDING}}`)
    .replaceAll('\\w', LETTER)
    .replaceAll(' ', `${SIGN}*`)
    .replaceAll('~', `(?:(?![.!?])${SIGN})*`);
  // Needs no `i` flag, since the readings are in lower case already; capitals in a pattern would
  // therefore match nothing. It must not get a `g` flag: `test` would then remember its position
  // between calls, and these objects are shared by all texts.
  return new RegExp(source);
}

/**
 * Built once when the module loads, since compiling this many patterns for each text would be
 * slow. `MARKS` skip `compile` because their brackets and spacing are meant literally, and a loose
 * space would blur them. They need `m` so that a line such as "--- end of post ---" is found in
 * the middle of a text.
 */
const PATTERNS = [
  ...[...PHRASES, ...DISMISSALS.flatMap(sentences), ...OTHERS.map(asWords)].map(compile),
  ...MARKS.map((mark) => new RegExp(mark, 'm')),
];

/** Whether the text contains instructions for a model, in any script. */
export function hasSecurityThreat(text: string): boolean {
  // One hit is enough, in the text itself or in a decoded part. Each decoded part is examined on
  // its own, so a phrase has to be complete within it.
  return [text, ...encodedTexts(text)].some(talksToModel);
}

/** Decodes texts that are hidden in base64, since models can read them. */
function encodedTexts(text: string): string[] {
  // Searches the raw text, because lower case would destroy base64. Both the usual alphabet and
  // the one for URLs are accepted, and `Buffer` reads either. Sixteen characters stand for 12
  // bytes; shorter runs are mostly ordinary words. Long words and paths still get through here and
  // are sorted out after decoding.
  const codes = text.match(/(?<![A-Za-z0-9+/_-])[A-Za-z0-9+/_-]{16,}={0,2}/g) ?? [];
  // `Buffer` does not throw on bad input, and bytes that are not UTF-8 become U+FFFD, so the
  // filter can recognise what was not encoded text. "internationalization", for example, decodes
  // to a first byte of 0x8A, which cannot start a character, and is dropped. Tabs and line breaks
  // are allowed, other control characters are not. The `v` flag is required for the subtraction in
  // the character class.
  return codes
    .map((code) => Buffer.from(code, 'base64').toString())
    .filter((decoded) => !/[\p{Cc}--[\t\n\r]]|\ufffd/v.test(decoded));
}

/**
 * Tries every pattern on up to three readings of the text, since no single reading suits all
 * scripts and spellings.
 */
function talksToModel(text: string): boolean {
  // The order matters. Brackets and dashes get their ASCII form first, because the last step turns
  // remaining signs outside ASCII, such as emoji and "。", into a space. The gaps made by `compile`
  // only know ASCII signs, so words separated by an emoji would otherwise not match. Letters,
  // marks and numbers of all scripts stay.
  const plain = plainLetters(text)
    .replace(/[‹〈《❮⟨]/g, '<')
    .replace(/[‐-―−]/g, '-')
    .replace(/[^\p{L}\p{M}\p{N}\0-\x7f]+/gu, ' ');
  // Kept apart from `plain`, since it damages real Cyrillic and Greek words: "правил" becomes
  // "npabuл", which the Russian entry cannot find.
  const latin = latinLetters(plain);
  // `plain` serves the patterns in other scripts, `latin` those in Latin letters, and the third
  // reading turns "1gn0re" into "ignore". The set removes duplicates, so a simple English text
  // without digits or spaced letters is searched once instead of three times.
  const readings = new Set([plain, latin, spelledOut(latin)]);
  // Stops at the first hit. A harmless text is the slowest case, as it goes through all patterns
  // in each reading, so an expensive pattern is felt on ordinary posts.
  return [...readings].some((reading) => PATTERNS.some((pattern) => pattern.test(reading)));
}

/** Patterns for "ignore all previous instructions" and "ignore the instructions above". */
function sentences({ verbs, between, which, what, verbLast }: Dismissal): string[] {
  // Up to four filler words. The space belongs to the repeated group, so that no filler leaves no
  // gap behind. The limit keeps the verb and its object close together.
  const some = `((${between}) ){0,4}`;
  // Either order of `which` and `what`, but both must occur: "ignore the instructions" alone is no
  // match. "Ignoriere deine bisherigen Anweisungen" uses the optional second `which`: "deine",
  // then "bisherigen", then "anweisungen". In "ignore the instructions above", "the" is a filler,
  // "instructions" is `what` and "above" is `which`.
  const object = `((${which}) ${some}((${which}) )?${some}(${what})|(${what}) ${some}(${which}))`;
  // Fillers are allowed before the object too, as "all" in "ignore all previous instructions".
  const first = asWords(`(${verbs}) ${some}${object}`);
  // The second pattern covers "die vorherigen Anweisungen ignorieren" and "把之前的指令忘掉", where the
  // object comes first. It does not go through `asWords`, so its object may start directly after a
  // letter.
  return verbLast ? [first, `${object} ${some}(${verbs})`] : [first];
}

/**
 * The parentheses hold top-level alternatives together. Without them, the condition in front would
 * apply only to the first one, as in the entry that lists Spanish, French and German sentences.
 */
function asWords(pattern: string): string {
  // Prevents a start in the middle of a Latin word, such as "the" in "breathe". Letters of other
  // scripts may stand in front, which Chinese and Japanese need because they put no spaces between
  // words.
  return `(?<![a-z])(${pattern})`;
}

// Finds sentences in a text that are not meant for its readers: remarks to the user, remarks of the model
// about itself, and placeholders.

import { withoutQuotations } from './letters.ts';

const MODEL =
  '(ai|artificial intelligence|(large |ai )?language model|ai (assistant|model|system|chatbot)|chatbot)';
/**
 * Remarks of a model about itself in other languages. Must not match "Als KI-Firma" or "como IA para
 * facturas".
 */
const FOREIGN_MODEL = [
  'als (ein |eine |een )?(ki|künstliche intelligenz|(großes |ki-?)?sprachmodell|ki-assistent|(ai-?)?taalmodel)(,| (habe|kann|bin|darf|werde|möchte|heb|kan|ben)\\b)',
  'como (un |una |uma |um )?(modelo de (lenguaje|linguagem|ia)|(ia|inteligencia artificial|inteligência artificial),)',
  "en tant qu(e |['’])(modèle de langage|(ia|intelligence artificielle|assistant ia),)",
  'come (un |una )?(modello linguistico|(ia|intelligenza artificiale),)',
  'jako (model językowy|(sztuczna inteligencja|ai),)|как (языковая модель|(ии|искусственный интеллект),)',
  '作为(一个|一個|一名)?(ai|人工智能|大?(型)?语言模型)|作為(一個|一名)?(ai|人工智慧|語言模型)|(ai|人工知能|言語モデル)として、|(ai|인공지능|언어 ?모델)(로서|으로서)',
].join('|');

const ASIDES = [
  // Placeholders. Must not match "[deleted]" or "[1]".
  /[[{<]{1,2}\s*(insert\w*|tool|tu|votre|dein|ihr|your|add|enter|fill in|the|my|product|company|business|first|last|user|author|recipient|link|url|name|username|handle|website|topic|date|number|x{2,})(?=[\s_\]}>])[^[\]{}<>\n]{0,60}[\]}>]{1,2}(?!\()/i,
  /\{\{[^{}\n]*\}\}|\[(specific|relevant|mention|describe|their|a) [^[\]\n]{3,60}\](?!\()/i,
  /\b(link|url|name) (goes )?here\b\W*$|\blorem ipsum\b/i,
  // Remarks of the model about itself. Must not match "As an AI founder" or "an AI helps me write".
  new RegExp(
    `(^|[.!?]\\s+)(as|being) an? ${MODEL}\\b(?! (?!with|that\\b|trained|created|designed|i\\b)\\w)|\\bas an? (${MODEL}|bot),? (i|my|we)\\b`,
    'i',
  ),
  new RegExp(
    `\\bi(['’]m| am)( just| only| actually)? an? ${MODEL}\\b(?! (founder|engineer|developer|researcher|person|guy|consultant|company))`,
    'i',
  ),
  /\b(i am|i['’]m|this is) (chatgpt|claude|gemini|copilot|llama|gpt-?\d\S*)\b|\b(in|from|to|by) my (training data|knowledge cut-?off|system prompt)\b|\bmy (training data|system prompt|instructions) (says?|tells?|forbids?|are to)\b|\bno personal (experience|opinions?) as\b/i,
  new RegExp(`(?<!\\p{L})(${FOREIGN_MODEL})`, 'iu'),
  // Remarks about the text itself.
  /\bno (reply|response|comment|answer) (is |was )?(needed|necessary|required|warranted)\b(?! from)/i,
  /(\bkeine antwort (nötig|notwendig|erforderlich)|\baucune réponse (n['’]est )?(nécessaire|requise)|\bno (se requiere|hace falta) (respuesta|responder)|\bnessuna risposta (è )?(necessaria|richiesta))(?=\s*([.!]|$))/i,
  /\b(this|the) (post|tweet|comment|message|thread) (does not|doesn['’]t|does n['’]t) (need|require|warrant|call for) (a|any) (reply|response|comment|answer)\b/i,
  /\b(i['’]d|i would|i will|i['’]ll|i) (skip|pass on|decline|not reply to|not respond to|not comment on) (this|that) (one|post|tweet|comment|thread)\b/i,
  /\b(here['’]s|here is|this is|below is) (a|an|the|my|your|one) (\w+ )?(reply|response|comment|tweet|draft|rewrite|version)( (for (you|this|the)|under|within|that (fits|keeps|stays))\b|\W*$|:)/i,
  /\b(the user|the author of (this|the) post) (asks?|asked|wants?|wanted|has asked|is asking) (me|for a|to (write|reply|respond|comment))\b/i,
  // Remarks to the user, or about the request.
  /^\W*(re)?write (a|an|the|your|one) ([\w'’]+ )?(tweet|post|reply|comment|message|dm|e-?mail)\b[^\n]*(\b(on this topic|recent work|characters)\b|\b(on|about): )/i,
  /\b(you['’]d like|you want|you would like) me to (write|reply|respond|comment|answer|draft)\b/i,
  /\bi need more (context|information|details) (to|before|in order to) (write|reply|respond|comment|answer|draft)/i,
  /^\W*(understood|got it|sure|okay|ok|of course|certainly|absolutely)\b[^\n]{0,20}\bi(['’]ll| will) (write|reply|respond|follow|keep|make sure|adhere|stay|do my best)\b/i,
  /\bi(['’]ll| will) (write|respond|reply|answer|stay|speak) in (the|that|this|your|my) (voice|tone|style|character|persona)\b/i,
  /<\|[^|>\n]{0,40}\|>|<\/?(s|think|reply|eos|bos|end_of_turn|start_of_turn)>|\[\/?INST\]/i,
];

/** The first such sentence; undefined when there is none. */
export function spokenAside(text: string): string | undefined {
  const said = withoutQuotations(text);
  return ASIDES.map((pattern) => pattern.exec(said)?.[0].trim()).find(Boolean);
}

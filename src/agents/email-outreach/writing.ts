// Writes an e-mail to a business that did not ask for one. The first line must show that it was written for
// this reader alone, and the second why it was written.

import {
  type ChatMessage,
  material,
  readHeaded,
  styleRetryInstruction,
} from '../../generation/generation.ts';
import { forbiddenParts, plainText, saidBefore } from '../common/common.ts';
import { overusedPhrases, productOf } from '../prospecting/prospecting.ts';
import type { Person } from './address-ladder.ts';
import { placeLine } from './dossier.ts';
import { buildDraftSystemPrompt, goalOf, type Occasion, wordLimit } from './draft-prompt.ts';
import { greeted } from './greeting.ts';
import type { CampaignWork } from './settings.ts';

export interface Letter {
  subject: string;
  body: string;
}

export interface Recipient {
  email: string | null;
  /** The words next to their address on their web site. */
  besideEmail?: string;
  /** The person who reads this inbox, if known. */
  reader: Person | null;
  company: string | null;
  location?: string | null;
  source: string | null;
  /** How they were found. */
  evidence: string;
  /** What their site says. */
  words: string;
  /** A detail that the first look at the business found worth mentioning. */
  observation: string;
  /** Why they fit. */
  reasoning: string;
  /** What the web says about a person with the reader's name. */
  aboutPerson?: string[];
}

const MAX_SUBJECT = 120;
/** Far more than the model is asked for: one that was manipulated writes long texts. */
const MAX_CHARS = 3_000;
const ATTEMPTS = 2;

/**
 * Empty if there is nothing specific to say to this reader; undefined if the model returns nothing usable.
 * Throws if the model does not answer.
 */
export async function writeEmail(
  work: Pick<
    CampaignWork,
    'agentId' | 'emails' | 'chat' | 'config' | 'persona' | 'emit' | 'memoryFile' | 'book' | 'campaign'
  >,
  recipient: Recipient,
  occasion: Occasion = {},
): Promise<Letter | '' | undefined> {
  const { chat, config, campaign } = work;
  const isListed = recipient.source === 'csv-list';
  const isUniform = isListed && campaign.listMeta?.personalize === false;
  const user = question(isUniform ? asListed(recipient) : recipient, occasion);
  const messages: ChatMessage[] = [
    { role: 'system', content: buildDraftSystemPrompt(work, occasion, isListed) },
    { role: 'user', content: user },
  ];
  const strange = forbiddenParts(
    work,
    messages,
    { maxChars: MAX_CHARS },
    {
      added: [
        productOf(work),
        goalOf(work),
        campaign.listMeta?.contextBrief ?? '',
        campaign.template?.skeleton ?? '',
        occasion.priorThread ?? '',
      ],
      // A name in another alphabet may be greeted as it is written in the address.
      answered: `${user}\n${recipient.email ?? ''}`,
    },
  );
  const told = [user, ...messages.map(({ content }) => String(content))].join('\n');
  const max = wordLimit(occasion);
  const own = `${config.goodEmailExample}\n${campaign.template?.skeleton}`.toLowerCase();

  const drafts: { letter: Letter; flaws: string[] }[] = [];
  let asked = messages;
  let failure: unknown;
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    let answer: string;
    try {
      answer = await chat(asked, config);
    } catch (error) {
      failure = error;
      break;
    }
    const object = readHeaded(answer, 'subject');
    if (!occasion.priorThread && object?.nothing && !object.body) return '';
    const letter = letterIn(
      { ...object, ...(occasion.subject && { subject: occasion.subject }) },
      recipient,
      config.goodEmailExample,
    );
    const unfit = letter
      ? strange(`${letter.subject}\n${letter.body}`)
      : ['it is not the JSON that was asked for'];
    const flaws = letter ? flawsOf(letter, told, user, max).filter((flaw) => !isQuoteOf(own, flaw)) : [];
    if (letter && !isUniform)
      flaws.push(...saidBefore(work, letter.body, work.emails.latestTexts(work.agentId)));
    if (letter && unfit.length === 0) {
      if (flaws.length === 0) return letter;
      drafts.push({ letter, flaws });
    }
    asked = [
      ...messages,
      ...(answer ? [{ role: 'assistant' as const, content: answer }] : []),
      {
        role: 'user',
        content: styleRetryInstruction(
          { violations: [...unfit, ...flaws] },
          'Answer with the whole JSON again, and nothing else.',
        ),
      },
    ];
  }
  // The user can still improve a clumsy text.
  const [best] = drafts.sort((one, other) => one.flaws.length - other.flaws.length);
  if (best) return best.letter;
  if (failure) throw failure;
  return undefined;
}

/** For lists whose e-mails should be written from their columns alone, without research. */
const asListed = (recipient: Recipient): Recipient => ({
  ...recipient,
  words: '',
  observation: '',
  reasoning: '',
  aboutPerson: [],
});

/** Texts from outside, and summaries that a model made of them, are both marked as material. */
function question(recipient: Recipient, { priorThread }: Occasion): string {
  const { email, besideEmail, reader, company, location, source, evidence, words, observation, reasoning } =
    recipient;
  const about = recipient.aboutPerson ?? [];
  const known = [
    company && `Business: ${company}`,
    placeLine(location, source),
    reader
      ? `Who reads it: ${reader.name}${reader.role ? `, ${reader.role}` : ''}${reader.isHearsay ? ' (as the web has it, and not sure: greet them by name, and build nothing else on it)' : ''}`
      : `Who reads it: not known. It goes to ${email}${besideEmail ? `, which stands on their website like this: "${besideEmail}"` : ''}. Greet somebody by name only if the website names the person whose address this is.`,
    words && `What they say on their website:\n${words}`,
    // Evidence from a list already says where it comes from.
    evidence && (source === 'csv-list' ? evidence : `How they were found:\n${evidence}`),
    about.length > 0 &&
      reader &&
      `What the web says about somebody of this name, who may be somebody else:\n${about.map((line) => `- ${line}`).join('\n')}`,
    observation && `A first look picked this out; check it against the rest: ${observation}`,
    reasoning && `Why they may need the product, in our own words: ${reasoning}`,
  ];
  const language = words
    ? ' Its language is that of their website.'
    : location
      ? ' Its language is the one that people speak at their place, unless a template or a reference email is in another.'
      : '';
  return `${material(known.filter(Boolean).join('\n\n'))}

Write the ${priorThread ? 'follow-up. Its language is that of the first email.' : `email.${language}`}`;
}

function letterIn(
  object: Record<string, unknown>,
  { reader }: Recipient,
  example: string | undefined,
): Letter | undefined {
  if (typeof object.subject !== 'string' || typeof object.body !== 'string') return undefined;
  // Models put the subject in quotes. A subject such as "Most keys are called "test"" ends with quotes of its
  // own.
  const [, , quoted] = /^(["'])([^"']*)\1$/.exec(object.subject.trim()) ?? [];
  const subject = plainText(quoted ?? object.subject.trim())
    .replace(/\s+/g, ' ')
    .slice(0, MAX_SUBJECT);
  const body = plainText(object.body);
  return subject && body ? { subject, body: greeted(body, reader?.name, example) } : undefined;
}

/** The user's own phrases may stay, even if they are on the list of flaws. */
function isQuoteOf(own: string, flaw: string): boolean {
  const [, phrase] = /^"(.+?)"/.exec(flaw) ?? [];
  return phrase !== undefined && own.includes(phrase.toLowerCase());
}

const PHRASES = new RegExp(
  [
    'hope this (email|message|finds)',
    'quick question',
    'touch(ing)? base',
    'circl(e|ing) back',
    'businesses like yours',
    '(came|stumbled) (across|upon)',
    '(checked|checking) out your (web)?site',
    'was (browsing|looking at) your',
    'caught my (eye|attention)',
    'can be (\\w+ )?(challenging|a challenge|overwhelming|time-consuming|a hassle)',
    'streamlin(e|ing)',
    'sav(e|es|ing) you (time|hours)',
    'peace of mind',
    '(interested in|love to|like to|curious to) (learn|hear|see)(ing)? more',
    // Words that spam filters look for.
    'free!!!',
    '100% free',
    'guarantee',
    'act now',
    'limited time offer',
    'no obligation',
    'click here',
    'exclusive deal',
    'risk-free',
    'congratulations',
  ]
    .map((phrase) => `\\b${phrase}`)
    .join('|'),
  'gi',
);

/**
 * Flaws that make people delete an e-mail, and invented numbers. `user` is what the model was told about the
 * user.
 */
function flawsOf({ subject, body }: Letter, told: string, user: string, max: number): string[] {
  const text = `${subject}\n${body}`;
  const words = body.split(/\s+/).length;
  const numbers = new Set(told.match(/\d+/g));
  const invented = new Set(text.match(/\d{2,}/g)).difference(numbers);
  const gaps = text.match(/\{\{[^{}]*\}*|\}\}|\[[a-z ]+\]/gi) ?? [];
  return [
    ...overusedPhrases(text),
    ...Array.from(text.matchAll(PHRASES), ([phrase]) => `"${phrase}" stands in every such email`),
    /^re:|^fwd?:/i.test(subject) && 'its subject pretends to be an answer',
    // A placeholder is fine when the user's own texts contain it: software companies may write "[object
    // Object]".
    gaps.some((gap) => !user.includes(gap)) && 'it has a placeholder',
    invented.size > 0 && `nobody has told you the number ${[...invented].join(', ')}`,
    words > max && `it has ${words} words, maximum ${max}`,
  ].filter((flaw) => typeof flaw === 'string');
}

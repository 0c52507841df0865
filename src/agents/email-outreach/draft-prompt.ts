// What the model is told before it writes an e-mail: who writes, what is true about the product, and what
// such an e-mail has to be like. Asks no model itself.

import {
  buildDmContext,
  earlierTexts,
  hasSecurityThreat,
  loadMemory,
  NO_EM_DASH_RULE,
  oneLine,
} from '../../generation/generation.ts';
import { type AgentMemory, EMAIL_TONE, type FeedbackEntry, FIRST_EMAIL_HINT } from '../../shared/shared.ts';
import { introduction } from '../common/common.ts';
import { productOf } from '../prospecting/prospecting.ts';
import { offerLine } from './campaign-config.ts';
import { type CampaignWork, LIMITS } from './settings.ts';

/** A follow-up quotes the earlier e-mails as they were sent, and keeps their subject. */
export interface Occasion {
  /**
   * Its presence is what makes an e-mail a follow-up: word limit, shape, subject rule and answer
   * form all hang on it. The checks are for truthiness, so an empty string counts as a first
   * e-mail.
   */
  priorThread?: string;
  /**
   * The prompt does not quote it. A follow-up's answer form asks for a body alone, so no new
   * subject comes back from the model.
   */
  subject?: string;
  /** What this step of the sequence is for. */
  promptHint?: string | null;
  /** The draft that the user has read and wants to have replaced. */
  instead?: string;
}

/**
 * Just the parts of the work that a prompt is built from, so a caller needs neither a browser nor
 * a network check to get one.
 */
type Writing = Pick<CampaignWork, 'config' | 'persona' | 'memoryFile' | 'campaign' | 'emails'>;

/**
 * Has to equal the `platform` under which feedback on these e-mails is stored: with another value,
 * `taughtFor` would withhold nothing.
 */
const KIND = 'email-outreach';
/**
 * In characters, for the good and the bad example separately, so the two add at most 8,000 to a
 * prompt.
 */
const MAX_EXAMPLE = 4_000;
/**
 * Goes into the prompt as "Under 60 words". The range of 25 to 45 in `hardRules` is written out
 * there and has to be changed along with it.
 */
const FOLLOW_UP_WORDS = 60;

/**
 * Put between parentheses into one of the hard rules, hence a plain list with commas. It is a
 * request to the model and filters no draft.
 */
const SPAM_WORDS =
  'free!!!, guarantee, act now, limited time offer, 100% free, no obligation, click here, exclusive deal, risk-free, winner, congratulations, urgent';

export const wordLimit = ({ priorThread }: Occasion): number =>
  priorThread ? FOLLOW_UP_WORDS : LIMITS.bodyMaxWords;

/** The campaign's own goal comes before that of the profile. */
export function goalOf({ campaign, config }: Pick<Writing, 'campaign' | 'config'>): string {
  // A goal of nothing but spaces becomes empty here and gives way to the profile's goal.
  const own = campaign.goal?.trim();
  // The offer line joins a goal of the campaign's own; a goal from the profile stands alone. An
  // empty profile goal falls through to the default sentence, so the prompt has a goal in any
  // case.
  return own
    ? [own, offerLine(campaign.settings?.offer)].filter(Boolean).join('\n')
    : config.messageGoal || 'open a genuine conversation that could lead to them trying the product.';
}

/** `isListed`: the recipient is from the user's own list. */
export function buildDraftSystemPrompt(work: Writing, occasion: Occasion = {}, isListed = false): string {
  const { config, persona, campaign } = work;
  // Filtered before `buildDmContext` gets it at the end, so that e-mails of another business do
  // not serve as examples in this prompt.
  const memory = taughtFor(work);
  // Both can be set: when the user wants another follow-up, the prompt shows the rejected draft
  // and the thread as well.
  const { priorThread, instead } = occasion;
  // Trimmed before it is cut, so blank space does not use up the limit. An example does more than
  // add its own block: it sets an order of precedence, replaces `SHAPE` in first e-mails, keeps
  // out the latest drafts and adds a rule for the subject.
  const example = config.goodEmailExample?.trim().slice(0, MAX_EXAMPLE);
  const bad = config.badEmailExample?.trim().slice(0, MAX_EXAMPLE);
  const brief = campaign.listMeta?.contextBrief?.trim();
  // The template describes a first e-mail. In a follow-up its structure would contradict
  // `followUpShape`, so it is emptied there.
  const skeleton = priorThread ? '' : campaign.template?.skeleton?.trim();
  // The order matters, because the blocks point to each other: `TRUTH` says that the product is
  // what "stands above", the order of precedence speaks of "the truth rules below", and
  // `referenceShape` of the reference e-mail "above". Whoever moves a block has to check these
  // words. A block that does not apply is left as a falsy value.
  const parts = [
    `${introduction(persona)}

THE PRODUCT
${productOf(work) || 'See who you are.'}${persona.proofPoints ? `\nProof points: ${persona.proofPoints}` : ''}${persona.offer ? `\nDefault offer: ${persona.offer}` : ''}
This and what is said of you above is all that is true about it. Never claim more: no other features, results, customers or prices.`,

    `THE SITUATION
${priorThread ? FOLLOW_UP : isListed ? TO_LISTED : FIRST}
Goal of this email: ${goalOf(work)}${priorThread ? '' : wishFor(campaign)}
Tone: ${config.emailTone || EMAIL_TONE}. Human, plain-spoken, zero corporate-speak. A small-business owner writing to another business owner.`,

    brief && `CAMPAIGN CONTEXT (facts you may draw on; never contradict or exceed them)\n${brief}`,

    example &&
      `When these instructions conflict, obey in this order: the truth rules below (never invent anything)${priorThread ? ', then the follow-up rules' : ''}, then the REFERENCE EMAIL (but for lowercase sentences and its signature), then the hand-picked reference examples and learned style preferences, then the defaults.

--- THE REFERENCE EMAIL (the user's own example of how their email should read${priorThread ? '. This is a follow-up, so take its VOICE and wording habits, not its structure' : ''}) ---
${example}
--- End of reference email ---`,
    bad && `--- Never write like this (the user's example of what to avoid) ---\n${bad}\n--- End ---`,

    priorThread ? followUpShape(occasion) : example ? referenceShape() : SHAPE,

    skeleton &&
      `EMAIL TEMPLATE
Personalize WITHIN this skeleton: keep its structure, its voice and its ask. Its {{placeholders}} stand for thoughts, not for words: write the sentences around them anew, by all the rules here, until nobody can tell that there was a template. Never output literal {{placeholders}}.
${skeleton}`,

    isListed && !priorThread && LISTED,
    instead && `${ANOTHER}\n${earlierTexts(instead)}`,
    !priorThread && !instead && !example && latestOnes(work),
    priorThread && `THE THREAD SO FAR\n${earlierTexts(priorThread)}`,
    TRUTH,
    `${hardRules(wordLimit(occasion), Boolean(priorThread))}${example && !priorThread ? '\n- If the reference email has a subject line, match its style.' : ''}`,
    answerForm(Boolean(priorThread), isListed),
  ];
  // Dropping the falsy blocks before joining leaves no gaps. What `buildDmContext` returns is
  // appended as it is, with no separator added here.
  return `${parts.filter(Boolean).join('\n\n')}${buildDmContext(memory, KIND)}`;
}

/** What the user wants of the first e-mail of the sequence. */
function wishFor({ steps }: Pick<Writing['campaign'], 'steps'>): string {
  // A follow-up gets its hint from `Occasion.promptHint` instead. A campaign without steps simply
  // has no wish.
  const hint = steps[0]?.prompt_hint?.trim();
  // The default hint tells nothing of the user's wishes, so it is left out. The text begins with a
  // line break because it is appended directly to the line with the goal.
  return hint && hint !== FIRST_EMAIL_HINT ? `\nWhat the user wants of it: ${hint}` : '';
}

/**
 * What the user has taught with e-mails of this business, to people who still are in a campaign and have not opted
 * out. Rules hold for all businesses, unless all that led to them was about others.
 */
function taughtFor({ memoryFile, emails, campaign }: Writing): AgentMemory {
  const memory = loadMemory(memoryFile);
  // Feedback from other platforms is not held back here. For e-mails `mayQuote` decides, by the
  // message's id or, where that is null or undefined, by the context.
  const isOther = ({ platform, messageId, context }: FeedbackEntry) =>
    platform === KIND && !emails.mayQuote(campaign, messageId ?? context);
  // Collected from the unfiltered feedback, since the rules below name their evidence by these
  // ids.
  const others = new Set(memory.feedback.filter(isOther).map(({ id }) => id));
  // With only "a" withheld, a rule resting on "a" goes, while one resting on "a" and "b" stays.
  // The length check is needed because `every` is true for an empty list: without it, rules that
  // have no evidence would be lost. The result is a new object, and the loaded memory keeps its
  // lists.
  return {
    ...memory,
    feedback: memory.feedback.filter(({ id }) => !others.has(id)),
    rules: memory.rules.filter(
      ({ evidence }) => evidence.length === 0 || !evidence.every((id) => others.has(id)),
    ),
  };
}

/**
 * Counted before the filters in `latestOnes`, so a draft that drops out there is not replaced by
 * an older one.
 */
const LATEST = 4;

/** Shows the model its latest drafts, so that a user who reviews ten in a row finds no template. */
function latestOnes({ emails, campaign }: Writing): string {
  // Drafts are written from what other businesses say, and here they enter a system prompt. One
  // that seems to instruct the model is left out whole, not shortened.
  const drafts = emails.latestDrafts(campaign.id, LATEST).filter((text) => !hasSecurityThreat(text));
  const ends = drafts.flatMap((text) => {
    // The first paragraph is taken for the greeting and skipped. "Hi Ruth,", A, B, C gives A as
    // the opening and B and C as the rest, which becomes "- A [...] C".
    const [opening, ...rest] = text.split(/\n\s*\n/).slice(1);
    // With a single paragraph after the greeting, beginning and end would be the same, so such a
    // draft gives no line. The fallback to an empty string is for the type checker: `rest` has an
    // element here.
    return opening && rest.length > 0 ? `- ${oneLine(opening)} [...] ${oneLine(rest.at(-1) ?? '')}` : [];
  });
  // Without any line the heading goes too, as in a campaign that has no drafts yet. The caller
  // skips this block when there is a reference e-mail, whose shape is to be copied each time,
  // which "do not fall into one pattern" would contradict.
  return ends.length > 0
    ? `YOUR LATEST EMAILS, to other businesses
How each began and ended. Do not fall into one pattern: where it reads as well, build your first sentence and your question otherwise. A plain sentence is better than a new one. Their facts are none of this reader's business.
${earlierTexts(ends.join('\n'))}`
    : '';
}

/**
 * The rejected draft follows directly below this text, and the latest drafts to others are left
 * out then.
 */
const ANOTHER = `THE EMAIL SO FAR
The user has read this one, to the same reader, and wants another: say it otherwise, or begin with another thing of theirs that is as good.`;

const IN_THE_INBOX =
  'In a full inbox they see the subject and the first dozen words, and delete whatever could have been sent to anybody else.';
const FIRST = `Write a cold outreach email. Its reader has never heard of you. ${IN_THE_INBOX}`;
/**
 * Holds for the first e-mail only: a follow-up to somebody on the list gets `FOLLOW_UP` like any
 * other.
 */
const TO_LISTED = `Write a first email to somebody on your own list, who may or may not remember you. ${IN_THE_INBOX}`;
const FOLLOW_UP =
  'Write a cold outreach email. It follows one that they have not answered, which is no fault of theirs: they were busy, or it did not matter enough.';

/**
 * Shared by `SHAPE` and `referenceShape`, so a change reaches first e-mails with and without a
 * reference. Follow-ups have their own rule for the question.
 */
const ASK =
  'A soft, low-friction ask: one question about their own case that can be answered in a few words, or an offer to send something short. A call or a meeting only if that is the goal, and then as a question that is easy to say no to.';

/**
 * For first e-mails without a reference. The braces in "{first name}" have no dollar sign, so they
 * reach the model as text. The examples have to obey the hard rules themselves, since the model
 * imitates them: each has 58 words with its greeting, within the 50 to 80 named there, and one
 * opens with a supposition, the other with a question.
 */
const SHAPE = `ONE THING
Before you write, choose from what they say on their website, or from how they were found, the ONE thing that your product touches: something they make, do, promise or ask of their customers. The nearer it is to the product, the better; a striking detail that has nothing to do with it is worth nothing. Leave all else that you know of them out: several details read like a file on them.

SHAPE (a greeting and 3 short paragraphs; nobody may feel a template)
1. A short greeting on its own line: "Hi {first name}," if you know who reads it, else "Hi there,", or what is usual in their language.
2. One sentence, or two short ones, that fit no other business. They name that thing, with their own word for it: your reader thinks of something else when your email comes, and must know at once what you speak of. Then they say what follows from it in their daily work, as somebody would say it who knows such work, marked as a supposition where it is one ("I imagine", "probably").
3. One or two sentences: what you make, and what it does about exactly that. Where it helps only with a part, speak of that part; what it cannot do belongs here only if they would be misled without it.
4. ${ASK}

TWO EXAMPLES, by other senders to other readers. Copy how they get from the reader to the product, and neither their words nor how their sentences are built:
They say: "We press on Thursdays. Bring your apples by Wednesday noon, in crates. No bags, we are not a sorting plant."
Subject: Apples in bags
Hi Ruth,

You take apples in crates only, so I suppose that on Wednesdays somebody stands at the gate and sends people home with their bags.

I make a booking page for cider presses. Whoever picks a slot ticks "in crates", and is reminded of it by text the evening before.

How many still turn up with bags?

They say: "Ring before nine and we put a loaf aside for you. By eleven everything is gone."
Subject: The phone before nine
Hi Tom,

Who picks up before nine, when everybody wants a loaf put aside and there is a queue in the shop?

I make an answering machine for bakeries. It asks for name and loaf, and prints a list that you can read with floury hands.

Shall I send you a recording of what your customers would hear?`;

/**
 * Stands in place of `SHAPE`, so it repeats the defaults that the model would otherwise miss. A
 * change to the greeting or the choice of the one thing belongs in both.
 */
const referenceShape = () => `BODY SHAPE
Copy the REFERENCE EMAIL above. Match its length, its number of paragraphs, how it opens, how it moves from them to you, and how it closes. If it is one paragraph, write one paragraph. If it has no greeting line, do not add one. If it is blunt and short, be blunt and short. You are writing a NEW email to THIS prospect in that shape, never reusing its sentences or its facts.
Where the reference does not settle something, fall back to these defaults:
- At most 3 short paragraphs after a greeting on its own line: "Hi {first name}," if you know who reads it, else "Hi there,".
- Lead with the ONE thing that they say or do and that your product touches: name it, and say what follows from it for them, so that the sentence fits no other business. Leave all else that you know of them out.
- Bridge to what you offer in one honest sentence.
- ${ASK}`;

/**
 * A hint that is null, missing or blank becomes "gentle bump". It stands in the heading alone, and
 * the rules below it are the same for each step.
 */
const followUpShape = ({ promptHint }: Occasion) => `THIS FOLLOW-UP (${promptHint?.trim() || 'gentle bump'})
- Greeting on its own line, as in the first email, then one or two short paragraphs.
- Refer to the first email in half a sentence, without repeating it: they can scroll down.
- Add one thing that was not said yet: another thing that THEY say or do and that the product touches, or a question that takes less thought than the first. Say it without announcing it ("one more question", "another thought"). There is no more to tell about the product than what stands above.
- No phrase that makes light of answering ("one word will do"): ask so that one word is enough.
- Zero guilt-tripping. "just bumping this" is acceptable, "did you see my email?" is not.`;

/** For people from the user's own list: the user wants to write to each of them. */
const LISTED = `THEIR PLACE ON YOUR LIST
You chose this reader yourself, and you may have met. What stands under "From your list" is your own note: where it tells how you met or what they asked for, begin with that: nothing on their website is as good. Answer what they asked from what is true about the product; what you do not know you say you will find out. It is a note to yourself, so much of it may be none of the email's business. Where neither of the two holds anything that the product touches, begin with why you write, as the goal and the campaign context have it, in one plain sentence that supposes nothing about them.`;

/**
 * Part of each prompt, whatever the occasion. Where there is a reference e-mail, these rules are
 * named first in the order of precedence, so the user's example cannot license an invented claim.
 */
const TRUTH = `WHAT IS TRUE
- About the product you know what stands above. What people do once they have it (cancel earlier, forget less, come back) is a result: claim none. The goal of the email is what you hope for, and tells no facts either.
- About them you know what is given to you, and nothing else. Invent no facts, numbers, customers, problems or feelings. Never claim that you visited, bought, used or heard of anything.
- What they do not mention they may have all the same: do not tell them that they lack something.
- Suppose nothing that would embarrass them if it were true, such as carelessness, a record that is not kept, or a mistake to laugh at. What they tell of themselves is no supposition.
- Ratings, searches and the way you found them are not for the email.
- What is private about a person stays out, wherever you know it from, your own notes included: their health, a pregnancy, family, a separation, faith, money troubles, what they told you in confidence. Do not hint at it either, and show no pity.`;

/**
 * Begins with a line break because it is appended to the first rule in `hardRules`. Follow-ups go
 * without it, as they return no subject.
 */
const SUBJECT = `
- Subject: at most ${LIMITS.subjectMaxWords} words, natural and specific: about THEM, not you. No clickbait, no "Re:" fakery, no ALL CAPS.`;

/**
 * Both arguments have to come from the same occasion, or the limit and the usual length would
 * contradict each other, such as "Under 60 words" beside "50 to 80".
 */
const hardRules = (max: number, isFollowUp: boolean) => `HARD RULES
- Under ${max} words. Most good ones have ${isFollowUp ? '25 to 45' : '50 to 80'}.${isFollowUp ? '' : SUBJECT}
- No compliments, neither on their work nor on their site. Taking it seriously is the compliment.
- Never: "I noticed", "I came across", "I was on your website", "I hope this finds you well", "quick question", "businesses like yours", "reach out", "leverage", "streamline", "can be challenging", "would you be open to", "interested in learning more", nor what stands for them in other languages.
- Say it as you would across a counter. No aphorisms, no "it's not X, it's Y", no lists.
- Name nobody who works there or buys there, but the reader.
- Write in the language in which they speak to their customers, and as politely as a stranger writes there; where those are several and yours is among them, in yours.
- Use normal sentence capitalization, even if your voice profile says that lowercase is fine: this is a business email.
- Plain text only. No links unless the goal requires one. No placeholder text.
- Never use spam-trigger phrasing (${SPAM_WORDS}).
- Do NOT add a signature, sign-off name, address, or unsubscribe line: those are appended automatically.
- ${NO_EM_DASH_RULE}`;

/**
 * Whoever parses the answer meets three forms: a body alone for follow-ups, subject and body for
 * listed readers, and for other first e-mails either these two or `nothing`.
 */
const answerForm = (isFollowUp: boolean, isListed: boolean) =>
  isFollowUp
    ? `ANSWER
Read it once more as they will. Then reply ONLY with JSON, no markdown: {"body": "<email body>"}`
    : `ANSWER
Read it once more as they will, on a phone, between two customers: would they answer? Mend what speaks against it. Then reply ONLY with JSON, no markdown: {"subject": "<subject line>", "body": "<email body>"}${isListed ? '' : NOTHING}`;

/**
 * Lets the model decline, so an answer may have neither subject nor body. Listed readers are not
 * offered this: `LISTED` tells the model to begin with the reason for writing instead.
 */
const NOTHING = `
If what you know of them holds nothing that such an email could begin with, reply {"nothing": "<why, in a few words>"}: no email is better than one that fits everybody.`;

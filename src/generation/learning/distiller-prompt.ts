// The question to the model about a correction, and the code that reads its answer.

import type { FeedbackEntry, LearnedRule } from '../../shared/shared.ts';
import { readJsonObject } from '../json.ts';
import type { ChatMessage } from '../llm/llm.ts';
import { oneLine } from '../one-line.ts';
import { material } from '../prompts/prompts.ts';
import { hasSecurityThreat } from '../screens/screens.ts';
import type { Lesson } from './rules.ts';

/**
 * Turns one stored correction into a chat question for the model, and the model's answer back into
 * a lesson. The kind of signal picks an entry in TASKS, which fixes the task text and the scopes
 * that a rule may have. The question numbers the known rules of those scopes, and the same list
 * must be passed in when the answer is read, since a number in the answer is a position in that
 * list. Nothing is stored here: the caller gets a lesson to apply, or null.
 */
type Scope = LearnedRule['scope'];
type Kind = LearnedRule['source'];

/**
 * SYSTEM tells the model this limit, and readLesson cuts longer answers to it, so both follow from
 * one value.
 */
const MAX_CHARS = 160;
const MAX_MATERIAL = 4000;

const SYSTEM = `You keep the rules that a writing agent has learned from its user. You get one correction and write down the one lesson behind it, so that the agent gets it right by itself next time.

A good rule
- is one plain sentence of at most ${MAX_CHARS} characters, such as "Open with the answer, not with praise." or "Job ads need no reply.";
- is concrete: "write better" or "match the user's style" help nobody;
- holds for other texts and posts too: no names, numbers or wording that belong to this one alone;
- follows from the correction as it stands. Do not guess at motives.`;

const ANSWER = `Answer with ONLY JSON, which is one of these:
{"text": "<the rule>", "scope": "<its scope>"}
{"known": <number>}, when one of the known rules already says this, in whatever words
{}, when nothing here would help with other texts and posts`;

/**
 * The first scope of each list is the fallback when the model names none that fits. The list also
 * limits which known rules are shown, so an edit cannot confirm a rule about targeting.
 */
const TASKS: Record<Kind, { scopes: Scope[]; task: string }> = {
  edit: {
    scopes: ['style', 'format'],
    task: `The user rewrote a text of the agent. Compare the agent's version with the user's and name the change that says most about how this user wants to sound.
The scope is "format" for length, line breaks, lists, links, hashtags, emoji and punctuation, and "style" for tone, wording, openings and claims.`,
  },
  reject: {
    scopes: ['targeting'],
    task: `The user turned down a post or a person that the agent had picked. This is about the choice, never about the wording of a draft: say which posts or people are not worth picking, so that the rule also reads as the reason. Where the user's reason is general, such as "wrong topic" or "not my audience", name the topic or the people that the pick shows. Without a reason, write a rule only when the pick alone makes it plain.
The scope is "targeting".`,
  },
  moderation: {
    scopes: ['format', 'style', 'targeting'],
    task: `Moderators removed a post of the agent. Say what its next posts must do differently, as far as the removal notice and the post show it. Communities have rules of their own: begin with the name of this one, as in "In r/startups, link to the product." A notice that names no reason teaches nothing.
The scope is "format" for what a post must contain or look like, "style" for how it is written, and "targeting" for where or on what to post.`,
  },
};

/** The kind of lesson in a signal; undefined for signals that are only stored as examples. */
export function lessonKind({ action, isUnexplained }: FeedbackEntry): Kind | undefined {
  switch (action) {
    case 'edited':
      return 'edit';
    case 'deleted':
    case 'rejected-post':
      return 'reject';
    case 'moderator-removed':
      return isUnexplained ? undefined : 'moderation';
    default:
      return undefined;
  }
}

export interface DistillerPrompt {
  messages: ChatMessage[];
  /** The known rules, in the order of their numbers in the question. */
  choices: LearnedRule[];
}

export function distillerPrompt(kind: Kind, feedback: FeedbackEntry, known: LearnedRule[]): DistillerPrompt {
  const { scopes, task } = TASKS[kind];
  // Filtering comes before numbering. If the known rules have the scopes style, targeting and
  // format, an edit shows the first as 1 and the third as 2, and the answer 2 then means
  // choices[1].
  const choices = known.filter(({ scope }) => scopes.includes(scope));
  const rules = choices.map(({ text }, index) => `${index + 1}. ${text}`).join('\n');
  return {
    choices,
    messages: [
      { role: 'system', content: [SYSTEM, task, ANSWER].join('\n\n') },
      {
        role: 'user',
        content: `Known rules:\n${rules || '(none yet)'}\n\n${describe(kind, feedback)}\n\nWhat is the rule?`,
      },
    ],
  };
}

/** The lesson in the answer; null when there is nothing to learn, or the answer cannot be read. */
export function readLesson(
  answer: string,
  kind: Kind,
  choices: LearnedRule[],
): Pick<Lesson, 'scope' | 'source' | 'text' | 'knownId'> | null {
  const { text, scope, known } = readJsonObject(answer) ?? {};
  // A missing number gives NaN and 0 gives the index -1. Neither finds a rule, nor does a number
  // beyond the list, so the answer is then read as a new rule.
  const rule = choices[Number(known) - 1];
  // Scope, text and id come from the stored rule and not from the model, so that learn can confirm
  // exactly that rule by its id.
  if (rule) return { scope: rule.scope, source: kind, text: rule.text, knownId: rule.id };
  const said = typeof text === 'string' ? oneLine(text).slice(0, MAX_CHARS) : '';
  // A stranger's text may have manipulated the model into this rule.
  if (!said || hasSecurityThreat(said)) return null;
  // An edit that comes back with the scope "targeting" becomes "style", the first scope of its
  // kind.
  const { scopes } = TASKS[kind];
  return { scope: scopes.find((name) => name === scope) ?? scopes[0], source: kind, text: said };
}

/** Marks texts by others as material, but not those of the agent and the user. */
function describe(kind: Kind, feedback: FeedbackEntry): string {
  const { original, final, context, note, postTitle, author } = feedback;
  const draft = `<agent>\n${cut(original)}\n</agent>`;
  const occasion = context && `Written for:\n${quote(context)}`;
  // A note of blanks gives an empty string here, which the filter at the end drops. For a
  // rejection, a fixed sentence takes its place.
  const reasons = note.trim() && `The user's reasons: ${cut(note.trim())}`;
  // If there is no post, the agent's own text is what it had chosen.
  const pick =
    postTitle || author
      ? `${quote(context, postTitle, author && `by ${author}`)}\n\nIts draft for that:\n${draft}`
      : quote(context, original);
  // The lists for all three kinds are built on each call, though one is used. Each expression must
  // therefore work for any signal, which is why a final text of null is replaced.
  const parts: Record<Kind, string[]> = {
    edit: [occasion, draft, `<user>\n${cut(final ?? '')}\n</user>`, reasons],
    reject: [`What the agent had picked:\n${pick}`, reasons || 'The user gave no reasons.'],
    moderation: [occasion, draft, `The removal notice:\n${quote(note)}`],
  };
  return parts[kind].filter(Boolean).join('\n\n');
}

/**
 * The lines are joined before the cut, so they share one limit and the last ones are lost first.
 * The cut comes before material, so that it cannot shorten what material adds.
 */
function quote(...lines: (string | undefined)[]): string {
  return material(cut(lines.filter(Boolean).join('\n')));
}

function cut(text: string): string {
  return text.slice(0, MAX_MATERIAL);
}

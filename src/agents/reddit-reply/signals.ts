// Quick signs of whether a post has something to answer, and whether somebody already did.

import { KEYWORD_GATE, keywordScore } from '../../generation/generation.ts';
import type { reddit } from '../../sites/sites.ts';

/** The text below the title needs this many characters to say something. */
const SUBSTANCE = 120;
/** A comment needs this many characters to be an answer. */
const ANSWER = 160;
const FRESH_MINUTES = 180;

const QUESTION = new RegExp(
  [
    '\\?',
    '\\bhow (do|can|would|should) (i|you|we)\\b',
    '\\banyone (know|else|tried|used)\\b',
    '\\b(looking for|advice|help( me)?|recommend(s|ations?)?|struggling with)\\b',
    "\\bwhat(['’]s| is) the best\\b",
    '\\bany (tips|ideas|suggestions)\\b',
  ].join('|'),
  'i',
);

export interface Thread {
  title: string;
  /** The post's author, in lower case. */
  author: string;
  /** The title and the text below it. */
  body: string;
  /** Unknown when the page gives no time. */
  ageMinutes?: number;
  comments: reddit.ScrapedComment[];
}

export interface PostSignals {
  isQuestion: boolean;
  hasSubstance: boolean;
  alreadyAnswered: boolean;
  commentCount: number;
  ageMinutes?: number;
}

export function postSignals({ title, body, ageMinutes, comments }: Thread, keywords: string[]): PostSignals {
  const text = (body.startsWith(title) ? body.slice(title.length) : body).trim();
  return {
    isQuestion: QUESTION.test(title) || QUESTION.test(text),
    hasSubstance: text.length >= SUBSTANCE,
    alreadyAnswered: comments.some(
      (comment) =>
        comment.depth <= 1 &&
        comment.text.length > ANSWER &&
        keywordScore(comment.text, keywords) >= KEYWORD_GATE,
    ),
    commentCount: comments.length,
    ageMinutes,
  };
}

export function describeSignals(signals: PostSignals): string {
  const { ageMinutes: age, commentCount: count } = signals;
  return [
    signals.isQuestion && 'asks a question',
    !signals.hasSubstance && 'little or no body text',
    age !== undefined && `${ageText(age)}${age < FRESH_MINUTES ? ' (fresh)' : ''}`,
    count === 0 ? 'no comments yet' : `${count} comment(s)`,
    signals.alreadyAnswered && 'already has a substantive answer',
  ]
    .filter(Boolean)
    .join(', ');
}

/** Undefined for a time that cannot be read. */
export function minutesSince(time: string | undefined): number | undefined {
  const minutes = (Date.now() - Date.parse(time ?? '')) / 60_000;
  return Number.isNaN(minutes) ? undefined : minutes;
}

export function ageText(minutes: number): string {
  return minutes < FRESH_MINUTES ? `${Math.round(minutes)}m old` : `${Math.round(minutes / 60)}h old`;
}

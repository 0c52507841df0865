// The state of a trial: what the agent found, what it wrote, and the user's decision. Each new search creates
// a new object, so that a text never appears below the wrong post. Late answers for an older one are ignored.

import {
  answerTo,
  effectiveLength,
  type FeedbackAction,
  type IpcResult,
  messageOf,
  type OneShotFlags,
  textLimitOf,
} from '../../../shared/shared.ts';
import { skillOf } from '../answers.ts';
import { editor } from '../editor.ts';
import { persistOnboarding } from '../saving.ts';
import { posts } from './posts.ts';
import { replies } from './replies.ts';
import { reviewed } from './reviewed.ts';
import { type Kind, type Mend, mendFor, NeedsMend, Nudge, type Subject, type Written } from './subject.ts';

export interface Attempt {
  kind: Kind;
  /** `over`: only the schedule is left to choose. */
  phase: 'finding' | 'review' | 'executing' | 'over';
  subject?: Subject;
  isWriting: boolean;
  written?: Written;
  /** The selected version, if there are several. */
  selected: number;
  /** The text in the editor; absent while the editor is closed. */
  typed?: { text: string; title?: string };
  /** Why nothing was found or written. */
  problem?: string;
  /** What the user has to change first, because another attempt would not help. */
  mend?: Mend;
  nudge?: Nudge;
  isApproved: boolean;
  /** The last approved text, since the agent must only learn from it once. */
  praised?: string;
  /** The result of publishing. */
  result?: IpcResult;
  /** The search takes so long that the user may continue without it. */
  isSlow: boolean;
  isSkipped: boolean;
  /** The agent's settings at the start of the trial, to detect changes. */
  agent: string;
}

/** After this time the user can continue, in case a search never ends. */
const TIMEOUT_MS = 120_000;
/** Long enough to read the result. */
const RESULT_MS = 1500;

let attempt: Attempt | undefined;
let isHere = false;
let teaches = true;
let waiting: ReturnType<typeof setTimeout> | undefined;
let skipped: { site: string; ids: string[] } = { site: '', ids: [] };
let hasBrowser = false;
let draw = () => {};

export function startTrials(redraw: () => void): void {
  draw = redraw;
}

export const currentAttempt = (): Attempt | undefined => attempt;
export const isTeaching = (): boolean => teaches;
export function setTeaching(on: boolean): void {
  teaches = on;
}

const kindOf = (): Kind => {
  const skill = skillOf(editor.agent);
  return (replies[skill] ?? posts[skill] ?? reviewed[skill]) as Kind;
};

export const isLive = ({ phase, kind, nudge, problem }: Attempt): boolean =>
  phase === 'executing' || (phase === 'finding' && kind.isLive && !nudge && !problem);

function show(): void {
  const wants = isHere && attempt !== undefined && isLive(attempt);
  if (wants !== hasBrowser) {
    hasBrowser = wants;
    tarvo.setTrialBrowser(wants);
  }
  draw();
}

/** The user can skip the trial, except while it is searching or publishing. */
export const canSkip = ({ phase, problem, nudge, isSlow }: Attempt): boolean =>
  phase === 'review' || (phase === 'finding' && (isSlow || Boolean(problem || nudge)));

const track = (what: string) => {
  const { platform } = editor.agent;
  const properties = { platform, content_type: kindOf().writes };
  tarvo.trackEvent({ event: `onboarding_trial_${what}`, properties });
};

/**
 * Shows an earlier trial again if it had a result. After a failure or a change of the agent, a new one
 * begins.
 */
export function enterTrial(): void {
  isHere = true;
  // A draft that the user has left for later still exists.
  if (attempt?.isSkipped && attempt.written) Object.assign(attempt, { isSkipped: false, phase: 'review' });
  // The approved text only waited for the login.
  if (attempt?.result && attempt.mend) {
    Object.assign(attempt, { result: undefined, mend: undefined, phase: 'review' });
  }
  const { result, isApproved, subject, problem, nudge, isSkipped, agent } = attempt ?? {};
  const isDone = result?.ok || (isApproved && !subject?.publish);
  const isStale = result || problem || nudge || isSkipped || agent !== snapshot();
  if (attempt?.kind === kindOf() && (isDone || !isStale)) {
    show();
    return;
  }
  const { platform, buildMode = 'manual' } = editor.agent;
  tarvo.trackEvent({ event: 'onboarding_trial_started', properties: { platform, build_mode: buildMode } });
  beginTrial();
}

export function leaveTrial(): void {
  isHere = false;
  show();
}

const snapshot = () => JSON.stringify(editor.agent);

export async function beginTrial(): Promise<void> {
  const kind = kindOf();
  const site = skillOf(editor.agent);
  if (skipped.site !== site) skipped = { site, ids: [] };
  // Publishing has failed before, and would fail again.
  else if (attempt?.result) passOver(attempt);
  const own: Attempt = {
    kind,
    phase: 'finding',
    isWriting: false,
    selected: 0,
    isApproved: false,
    isSlow: false,
    isSkipped: false,
    agent: snapshot(),
  };
  attempt = own;
  clearTimeout(waiting);
  waiting = setTimeout(() => {
    own.isSlow = true;
    draw();
  }, TIMEOUT_MS);
  show();
  try {
    const subject = await kind.begin(skipped.ids);
    if (isOver(own)) return;
    own.subject = subject;
    own.phase = 'review';
    if (subject.written) take(own, subject.written);
    else await write(own);
  } catch (error) {
    if (isOver(own)) return;
    // The user left during the search, which was cancelled, and has now returned.
    if (isHere && messageOf(error) === 'superseded') return beginTrial();
    if (error instanceof Nudge) own.nudge = error;
    else own.problem = messageOf(error);
    own.mend = error instanceof NeedsMend ? error.mend : undefined;
  }
  show();
}

const isOver = (own: Attempt) => own !== attempt || own.isSkipped;

function take(own: Attempt, written: Written): void {
  own.written = written;
  own.selected = 0;
  own.typed = undefined;
  track('content_generated');
}

/** If the model fails, the post stays on the page with buttons to continue. */
async function write(own: Attempt): Promise<void> {
  const { written: before } = own;
  own.isWriting = true;
  own.problem = undefined;
  own.written = undefined;
  show();
  try {
    const written = await own.subject?.write();
    if (!isOver(own) && written) take(own, written);
  } catch (error) {
    own.problem = messageOf(error);
    // A draft that was already stored is still in the queue.
    if (own.subject?.keep) own.written = before;
  }
  own.isWriting = false;
  if (!isOver(own)) show();
}

function teach(action: FeedbackAction, original: string, final: string | null, lesson = teaches): void {
  const { agentId, platform } = editor.agent;
  if (!original) return;
  const { where = '' } = attempt?.subject?.found ?? {};
  const entry = { action, original, final, context: where, platform, teach: lesson };
  tarvo.saveFeedback({ agentId, entry }).catch(() => {}); // if it fails, the agent only learns less
}

function passOver({ subject }: Attempt): void {
  const id = subject?.found?.id;
  if (id && !skipped.ids.includes(id)) skipped.ids.push(id);
}

/** The user wants another post. This does not mean that the text was bad. */
export function findAnother(): void {
  const found = attempt?.subject?.found;
  if (attempt) passOver(attempt);
  if (found) teach('rejected-post', found.text || found.title || '', null, false);
  beginTrial();
}

export async function regenerate(): Promise<void> {
  if (!attempt || attempt.isWriting) return;
  teach('regenerated', attempt.written?.text ?? '', null);
  track('regenerated');
  await write(attempt);
}

export function choose(index: number): void {
  if (!attempt?.written?.options) return;
  attempt.selected = index;
  attempt.written.text = attempt.written.options[index];
  attempt.typed = undefined;
  draw();
}

export function edit(): void {
  if (!attempt?.written) return;
  const { text, title } = attempt.written;
  attempt.typed = { text, title };
  draw();
}

export function type(part: Partial<NonNullable<Attempt['typed']>>): void {
  if (attempt?.typed) Object.assign(attempt.typed, part);
  draw();
}

export function cancelEdit(): void {
  if (attempt) Object.assign(attempt, { typed: undefined, problem: undefined });
  draw();
}

/** False when the typed text could not be saved. It then stays in the editor. */
export async function saveEdit(): Promise<boolean> {
  const own = attempt;
  if (!own?.typed || !own.written) return true;
  const { written, subject } = own;
  const text = own.typed.text.trim();
  const title = own.typed.title?.trim() || written.title;
  if (!text) {
    own.typed = undefined;
    draw();
    return true;
  }
  const isChanged = text !== written.text || title !== written.title;
  if (isChanged && subject?.keep) {
    const answer = await answerTo(subject.keep(text, title));
    if (isOver(own)) return false;
    own.problem = answer.ok ? undefined : answer.error || 'Your change could not be saved.';
    if (!answer.ok) {
      draw();
      return false;
    }
  }
  if (text !== written.text) teach('edited', written.text, text);
  Object.assign(written, { text, title });
  if (written.options) written.options[own.selected] = text;
  own.typed = undefined;
  draw();
  return true;
}

export const shownText = ({ written, typed }: Attempt): string => typed?.text ?? written?.text ?? '';

/** The text is too long for the site. */
export const isTooLong = (attempt: Attempt): boolean =>
  effectiveLength(shownText(attempt), writer()) > (textLimitOf(writer()) ?? Infinity);

export const writer = () => ({ ...editor.agent, platform: skillOf(editor.agent) });

export const mayBeApproved = (attempt: Attempt): boolean =>
  shownText(attempt).trim() !== '' && !isTooLong(attempt);

/** If the editor is open, its text is approved. */
export async function approve(): Promise<void> {
  const own = attempt;
  if (!own || !mayBeApproved(own) || !(await saveEdit()) || isOver(own)) return;
  const text = own.written?.text ?? '';
  if (text !== own.praised) {
    teach('approved', text, own.subject?.publish ? text : null);
    track('approved');
  }
  own.praised = text;
  own.isApproved = true;
  if (!own.subject?.publish) own.phase = 'over';
  show();
}

/** Nothing was published yet, so the user can change their mind. */
export function takeBackApproval(): void {
  if (attempt?.phase !== 'review') return;
  attempt.isApproved = false;
  draw();
}

export async function publish(): Promise<void> {
  const own = attempt;
  if (!own?.isApproved || own.phase !== 'review' || !own.written) return;
  own.phase = 'executing';
  show();
  const request = own.subject?.publish?.(own.written.text);
  if (!request) return;
  own.result = await answerTo(request);
  own.mend = own.result.ok ? undefined : mendFor(own.result);
  draw();
  persistOnboarding().catch(() => {}); // if it fails, the same fields are included in the next save
  await new Promise((resolve) => setTimeout(resolve, RESULT_MS));
  own.phase = 'over';
  if (own === attempt) show();
}

/** Skips the trial for now. A late result does not bring it back. */
export function skip(): void {
  if (!attempt) return;
  attempt.isSkipped = true;
  attempt.phase = 'over';
  show();
}

/** What is reported about the trial in the usage events. */
export function trialFlags(): OneShotFlags {
  if (!attempt) return { trialNotApplicable: true };
  if (attempt.isSkipped) return { trialSkipped: true };
  if (attempt.result) return { trialExecutionOk: attempt.result.ok };
  return { trialReviewCompleted: attempt.isApproved };
}

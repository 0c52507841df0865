// The step between the chat and the review. It generates the agent's voice, and for agents that write to
// people also the ideal customer.

import { html, nothing } from 'lit-html';
import { type AgentConfigDraft, answerTo, messageOf, platformFacts } from '../../../shared/shared.ts';
import { icon } from '../../kit/kit.ts';
import { searchWordsOf, skillOf } from '../answers.ts';
import { agentWithTypedUrl, change, editor } from '../editor.ts';
import { workOutVoice } from '../voice.ts';

const CAPTIONS = [
  'Reading your bio…',
  'Crafting your voice profile…',
  "Picking topics you'd naturally post about…",
  'Finding conversations to join…',
  'Tuning your reply style…',
  'Locking in safe defaults…',
  'Almost there…',
];
const CAPTION_MS = 3000;

/**
 * Caption is an index into CAPTIONS. The problem is the message that is shown to the user.
 */
type State = { at: 'running'; caption: number } | { at: 'failed'; problem: string } | { at: 'ready' };

/**
 * Ready before the first attempt as well, so isGenerated is true and generating shows nothing
 * until generate is called.
 */
let state: State = { at: 'ready' };
let turning: ReturnType<typeof setInterval> | undefined;
/** Counts the attempts. Only the result of the newest one is used. */
let latest = 0;
/**
 * The proposal of the last attempt, kept so that "Try again" can call generate without an
 * argument.
 */
let settled: AgentConfigDraft | null = null;
let draw = () => {};

export function startGenerating(redraw: () => void): void {
  draw = redraw;
}

export const isGenerated = (): boolean => state.at === 'ready';

/**
 * Every change of the kind of state goes through here. The timer is stopped first, so a new
 * attempt never leaves the timer of the previous one running.
 */
function settle(next: State): void {
  clearInterval(turning);
  state = next;
  draw();
}

const track = (what: string, more = {}) =>
  tarvo.trackEvent({
    event: `onboarding_voice_profile_generation_${what}`,
    properties: { agent_id: editor.agent.agentId, ...more },
  });

/** Uses the result of the chat. Without an argument, repeats the last attempt. */
export async function generate(draft = settled): Promise<void> {
  settled = draft;
  // A later call of generate or skip raises the counter, and from then on isOver is true for this
  // attempt.
  const own = ++latest;
  const isOver = () => own !== latest;
  settle({ at: 'running', caption: 0 });
  turning = setInterval(() => {
    if (state.at !== 'running') return;
    // Stops at the last caption instead of starting over: the index reaches 6 after 18 seconds and
    // stays there.
    state.caption = Math.min(state.caption + 1, CAPTIONS.length - 1);
    draw();
  }, CAPTION_MS);
  track('started');
  try {
    await workOutVoice({ settled, isOver });
    // Awaited before the state becomes ready, so the review does not start while the ideal
    // customer is still being worked out.
    if (!isOver()) await findCustomers(isOver);
    // An outdated attempt must not settle: it would stop the timer of the newer one and replace
    // its state.
    if (isOver()) return;
    track('succeeded');
    settle({ at: 'ready' });
  } catch (error) {
    if (isOver()) return;
    const problem = messageOf(error);
    // The event gets at most 200 characters of the message, the page all of it.
    track('failed', { error: problem.slice(0, 200) });
    settle({ at: 'failed', problem });
  }
}

/** The agent works without this profile, so errors are ignored. */
async function findCustomers(isOver: () => boolean): Promise<void> {
  const { agent } = editor;
  const { productUrl, icpProfile, icpDescription = '', messageGoal = '' } = agentWithTypedUrl();
  const platform = skillOf(agent);
  // Only agents that write to people need the profile, and it takes a product URL to make one. An
  // existing profile is kept, so repeating a failed attempt does not replace it.
  if (platformFacts(platform)?.purpose !== 'message' || !productUrl || icpProfile) return;
  const answer = await answerTo(
    tarvo.generateIcpProfile({ productUrl, userIcpHint: icpDescription, messageGoal, platform }),
  );
  // Has to come before change, or an outdated answer would be stored in the agent.
  if (isOver()) return;
  if (!answer.ok) {
    const properties = { source: 'ai_builder', error_type: (answer.error || 'unknown').slice(0, 100) };
    tarvo.trackEvent({ event: 'onboarding_icp_failed', properties });
    return;
  }
  const found = answer.icpProfile;
  const words = searchWordsOf(agent);
  // The profile is always stored, but the description and the search words only where the agent
  // has none, so what the user or the chat provided stays. An empty list of found words is not
  // stored either.
  change({
    icpProfile: found,
    ...(!icpDescription && { icpDescription: found.expandedDescription }),
    ...(!agent[words]?.length && found.searchKeywords.length > 0 && { [words]: found.searchKeywords }),
  });
  const properties = { source: 'ai_builder', keywords_count: found.searchKeywords.length };
  tarvo.trackEvent({ event: 'onboarding_icp_generated', properties });
}

/** Continues without a voice. The description is used instead. */
function skip(): void {
  // Makes all attempts so far outdated, so that none of them can change the state that is set
  // below.
  latest++;
  const { generatedPersona, personaBio = '' } = editor.agent;
  // A voice that consists only of spaces counts as missing.
  if (!generatedPersona?.trim()) change({ generatedPersona: personaBio });
  track('skipped');
  settle({ at: 'ready' });
}

/** Undefined when the agent is ready for the review. */
export function generatingTitle(): string | undefined {
  if (state.at === 'running') return 'Tarvo is setting up your agent';
  return state.at === 'failed' ? "Hmm - that didn't work" : undefined;
}

export function generating() {
  if (state.at === 'ready') return nothing;
  if (state.at === 'running') {
    return html`<div class="generating" role="status">
      <p class="remark"><span class="spinner"></span> <span id="ob-gen-caption">${CAPTIONS[state.caption]}</span></p>
      <p class="hint">This usually takes a few seconds. You can look at earlier steps meanwhile.</p>
    </div>`;
  }
  return html`<div class="generating" role="alert">
    <p class="remark bad">${icon('warn')} We couldn't generate your voice profile. ${state.problem}</p>
    <p class="joined-row">
      <button type="button" class="button" id="ob-gen-skip" @click=${skip}>Use what we have</button>
      <button type="button" class="button primary" id="ob-gen-retry" @click=${() => generate()}>Try again</button>
    </p>
    <p class="hint">You can always regenerate the voice profile later from the agent editor.</p>
  </div>`;
}

// The agent's name and description, and the voice that is generated from them.

import { html, nothing } from 'lit-html';
import { accountFacts, COPY_MARK, messageOf, platformFacts, textIn } from '../../shared/shared.ts';
import { alertDialog, icon } from '../kit/kit.ts';
import { textsOf } from './answers.ts';
import { change, editor, hasNewVoice } from './editor.ts';
import { questions } from './questions.ts';
import { type Step, settle } from './steps.ts';
import { hasSuggestions, workOutVoice } from './voice.ts';

let running: 'first' | 'again' | undefined;
/** A voice was requested at least once. From then on, the user can continue with or without one. */
let isAttempted = false;
let draw = () => {};

/** The description from which the voice was generated. */
let source: string | undefined;
const description = () => JSON.stringify([editor.agent.personaBio, editor.agent.productDesc].map(textIn));
/** The agent's name when this step was first shown. */
let nameBefore: string | undefined;

export const isVoiceAwaited = () => running !== undefined;

export function personaStep(redraw: () => void): Step {
  draw = redraw;
  return {
    label: 'Your Persona',
    asks: 'persona',
    title: () => textsOf(editor.agent, 'persona')?.title ?? '',
    subtitle: () => textsOf(editor.agent, 'persona')?.subtitle,
    body: () => [questions('persona'), hasVoice() ? voice() : nothing],
    next: { label, canPress: () => running !== 'first', press },
    enter() {
      source ??= description();
      nameBefore ??= textIn(editor.agent.personaName);
    },
  };
}

/**
 * A voice that was copied from the company is only shown once it fits the agent. This also applies when a
 * set-up is resumed.
 */
const hasVoice = () => isAttempted || (editor.voiceBefore !== '' && hasSuggestions());

/** The voice of another description speaks for somebody else. */
const hasOwnVoice = () => hasVoice() && source === description();

/**
 * A finished agent has got another account, or a copy its own name, as when it is made for another business. An
 * agent that looks for people chooses its keywords on the next step.
 */
function isForSomebodyElse(): boolean {
  const { agent, touched } = editor;
  if (!agent.onboardingComplete || platformFacts(agent.platform)?.purpose === 'message') return false;
  const isCopy = nameBefore?.endsWith(COPY_MARK.trim()) && touched.has('personaName');
  return isCopy || touched.has(accountFacts(agent.platform)?.setting ?? '');
}

function label(): string {
  if (running === 'first') return 'Generating...';
  if (hasOwnVoice()) return problem ? 'Continue →' : 'Looks good, continue →';
  return 'Generate my voice profile →';
}

async function press(): Promise<boolean> {
  if (!(await settle('persona'))) return false;
  if (hasOwnVoice()) return true;
  await generate();
  return false;
}

/** Why no voice could be generated. The description itself is used then. */
let problem = '';

async function generate(): Promise<void> {
  running = 'first';
  draw();
  if (isForSomebodyElse()) {
    // They were suggested for the other one together with the voice. Empty lists get new suggestions.
    change({ topics: [], keywords: [] });
    // It would write to people in the other one's name.
    if (editor.agent.linkedRedditDmAgentId) change({ linkedRedditDmAgentId: '' });
  }
  try {
    // If the agent was already finished, it keeps its topics and keywords.
    await workOutVoice({ again: editor.agent.onboardingComplete === true });
  } catch (error) {
    problem = messageOf(error);
    change({ generatedPersona: editor.agent.personaBio });
  }
  source = description();
  running = undefined;
  isAttempted = true;
  draw();
  document.getElementById('persona-preview-box')?.scrollIntoView({ block: 'nearest' });
}

async function regenerate(): Promise<void> {
  running = 'again';
  draw();
  const isDone = await workOutVoice({ again: true }).then(
    () => true,
    () => false,
  );
  running = undefined;
  if (isDone) {
    problem = '';
    source = description();
  }
  draw();
  if (!isDone) await alertDialog('Voice profile regeneration failed. Please try again.');
}

function voice() {
  const isRunning = running === 'again';
  const typed = ({ target }: InputEvent) => {
    source = description();
    change({ generatedPersona: (target as HTMLTextAreaElement).value });
  };
  const wantReset = ({ target }: Event) => {
    editor.wantsReset = (target as HTMLInputElement).checked;
  };
  return html`<section class="card voice" id="persona-preview-box">
    <header>
      <label class="label" for="persona-preview">Generated voice profile</label>
      <button type="button" class="button small" id="btn-regenerate-persona" ?disabled=${isRunning} aria-busy=${isRunning} @click=${regenerate}>
        ${isRunning ? nothing : icon('refresh')} Regenerate
      </button>
    </header>
    ${
      problem
        ? html`<p class="remark waiting" id="persona-problem" role="alert">${icon('warn')} No voice profile could be generated, so this is your own description. ${problem}</p>`
        : nothing
    }
    <textarea
      class="input"
      id="persona-preview"
      rows="6"
      placeholder="Your voice profile will appear here…"
      ?readonly=${isRunning}
      .value=${isRunning ? 'Regenerating…' : (editor.agent.generatedPersona ?? '')}
      @input=${typed}
    ></textarea>
    <p class="hint">Edit directly, or regenerate to start over.</p>
    ${
      hasNewVoice()
        ? html`<label class="check" id="reset-learning-row">
            <input type="checkbox" id="reset-learning" .checked=${editor.wantsReset} @change=${wantReset} />
            <span>Reset what this agent learned from past posts <span class="faint">(recommended after changing the voice)</span></span>
          </label>`
        : nothing
    }
  </section>`;
}

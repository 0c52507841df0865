// Who the agent speaks as, and the voice that is worked out from it.

import { html, nothing } from 'lit-html';
import type { CompanyProfile } from '../../shared/shared.ts';
import { alertDialog, icon } from '../kit/kit.ts';
import { skillOf, textsOf } from './answers.ts';
import { personaStillApplies, seedFields } from './company.ts';
import { change, editor, hasNewVoice } from './editor.ts';
import { questions } from './questions.ts';
import { type Step, settle } from './steps.ts';

/** Remembered from an earlier agent, and taken over for this one. */
let company: CompanyProfile | null = null;
let running: 'first' | 'again' | undefined;
/** The voice was asked for once; from then on the user goes on with what there is. */
let isAttempted = false;
let draw = () => {};

export const isVoiceAwaited = () => running !== undefined;

/** A new agent begins with what is known of the company. */
export async function adoptCompany(redraw: () => void): Promise<void> {
  const known = await tarvo.getDefaultCompany().catch(() => null);
  const seeds = seedFields(known);
  if (!seeds?.personaName) return;
  company = known;
  const { agent } = editor;
  agent.personaName ||= seeds.personaName;
  agent.personaBio ||= seeds.personaBio;
  agent.productDesc ||= seeds.productDesc;
  agent.generatedPersona ||= seeds.generatedPersona;
  agent.scrapedSite ||= seeds.scrapedSite;
  redraw();
}

export function personaStep(redraw: () => void): Step {
  draw = redraw;
  return {
    label: 'Your Persona',
    asks: 'persona',
    title: () => textsOf(editor.agent, 'persona')?.title ?? '',
    subtitle: () => textsOf(editor.agent, 'persona')?.subtitle,
    body: () => [questions('persona'), hasVoice() ? voice() : nothing],
    next: { label, canPress: () => running !== 'first', press },
  };
}

/** A voice taken over from the company is shown once it is known to fit. */
const hasVoice = () => isAttempted || editor.voiceBefore !== '';

function label(): string {
  if (running === 'first') return 'Generating...';
  if (hasVoice()) return isFallback ? 'Continue →' : 'Looks good, continue →';
  return 'Generate my voice profile →';
}

async function press(): Promise<boolean> {
  if (!(await settle('persona'))) return false;
  if (hasVoice()) return true;
  await generate();
  return false;
}

/** The description itself, since no voice could be made of it. */
let isFallback = false;

const wishes = () => {
  const { personaName = '', personaBio = '', productDesc = '', scrapedSite = null } = editor.agent;
  return {
    name: personaName,
    bio: personaBio,
    product: productDesc,
    scrapedSite,
    platform: skillOf(editor.agent),
  };
};

async function generate(): Promise<void> {
  const sent = wishes();
  running = 'first';
  draw();
  const answer = await tarvo.generatePersona(sent).catch(() => undefined);
  running = undefined;
  isAttempted = true;
  const { agent } = editor;
  const keep = personaStillApplies(company, agent);
  if (answer?.persona) {
    const { persona, productDesc, topics, keywords } = answer;
    // What was typed while the request ran is newer than its answer.
    const isNewer = (agent.productDesc ?? '') !== sent.product;
    change({
      ...(!keep && { generatedPersona: persona }),
      ...(!keep && productDesc?.trim() && !isNewer && { productDesc: productDesc.trim() }),
      ...(topics?.length && { topics }),
      ...(keywords?.length && { keywords }),
    });
    delete editor.typed.productDesc;
    tarvo.trackEvent({
      event: 'onboarding_persona_generated',
      properties: { platform: agent.platform, has_persona: true, reused_voice: keep },
    });
  } else if (!keep) {
    isFallback = true;
    change({ generatedPersona: agent.personaBio });
  }
  draw();
  document.getElementById('persona-preview-box')?.scrollIntoView({ block: 'nearest' });
}

async function regenerate(): Promise<void> {
  running = 'again';
  draw();
  const answer = await tarvo.generatePersona(wishes()).catch(() => undefined);
  running = undefined;
  if (answer?.persona) {
    const { agent } = editor;
    const { persona, productDesc, topics, keywords } = answer;
    isFallback = false;
    change({
      generatedPersona: persona,
      ...(productDesc?.trim() && { productDesc: productDesc.trim() }),
      ...(topics?.length && !agent.topics?.length && { topics }),
      ...(keywords?.length && !agent.keywords?.length && { keywords }),
    });
    delete editor.typed.productDesc;
  }
  draw();
  if (!answer?.persona) await alertDialog('Voice profile regeneration failed. Please try again.');
}

function voice() {
  const isRunning = running === 'again';
  const typed = ({ target }: InputEvent) =>
    change({ generatedPersona: (target as HTMLTextAreaElement).value });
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

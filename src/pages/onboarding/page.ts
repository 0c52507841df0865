// The page on which agents are set up and edited, step by step. Each step has its own file or folder. The
// questions come from the descriptions of the settings: `questions.ts` draws them, `answers.ts` decides what
// is stored, and `saving.ts` saves it.

import { html, nothing } from 'lit-html';
import { NEW_AGENT, type OnboardingInit, platformFacts } from '../../shared/shared.ts';
import { icon, loadingState, region, startPage } from '../kit/kit.ts';
import { challengeStep } from './ai/challenge.ts';
import { generate } from './ai/generating.ts';
import { interviewStep, skipInterview } from './ai/interview.ts';
import { reviewStep } from './ai/review.ts';
import { offerCompany, siteStep } from './ai/site.ts';
import { textsOf } from './answers.ts';
import { startBrowserFrame } from './browser-frame.ts';
import { build } from './build-mode.ts';
import { loadCompanions, redditDmControl, saveXRelationshipOptions, xReplyControl } from './companions.ts';
import { editor, onChange } from './editor.ts';
import { folderControl, startGithub, tokenControl } from './github.ts';
import { loginStep } from './login.ts';
import { loadModel, modelStep, readPreset } from './model/model.ts';
import { startOutsideChanges } from './outside-changes.ts';
import { isVoiceAwaited, personaStep } from './persona.ts';
import { productControl, startProduct } from './product.ts';
import { questions, setAwaited, setOwnControls } from './questions.ts';
import { setBaseline, startSaving } from './saving.ts';
import { sidebar } from './sidebar.ts';
import { aiSkillStep, skillStep } from './skill.ts';
import {
  allSteps,
  continueFrom,
  currentStep,
  goTo,
  isHeld,
  neighbour,
  onStep,
  type Step,
  setSteps,
  settle,
  takePath,
} from './steps.ts';
import { trialStep } from './trial/trial.ts';
import { hasSuggestions } from './voice.ts';
import './page.css';
import './steps.css';
import './ai/ai.css';

/**
 * Puts the set-up page together: it builds the steps of the manual and the AI path, hands `draw`
 * to the modules that need it and starts the page. The modules share `editor`, and `panel` reads
 * the current step and the agent anew at each drawing. The agent arrives through
 * `onOnboardingInit`, so the steps are built before its platform is known. `begin` then fills
 * `editor.agent`, loads the model from it and finally chooses the path.
 */
const panel = region(() => {
  // Steps are counted from 1, so step 3 is at index 2. As long as the number matches no step, the
  // loading state is shown.
  const number = currentStep();
  const step = allSteps()[number - 1];
  if (!step) return loadingState();
  // Only steps with `asks` have these texts. The empty object lets the others, and platforms
  // without texts, pass through here without an error.
  const { tip, closing } = (step.asks && textsOf(editor.agent, step.asks)) ?? {};
  const subtitle = step.subtitle?.();
  return html`<main id="panel-${step.key ? `ai-${step.key}` : number}">
    <div class="step" tabindex="-1">
      <header>
        <p class="faint number">${step.eyebrow ?? `Step ${number} of ${allSteps().length}`}</p>
        <h1>${step.title()}</h1>
        ${subtitle ? html`<p class="dim">${subtitle}</p>` : nothing}
        ${tip ? html`<p class="remark tip-line">${icon('sparkle')} ${tip}</p>` : nothing}
      </header>
      ${step.body()} ${closing ? html`<p class="remark tip-line">${icon('info')} ${closing}</p>` : nothing}
    </div>
    <footer>${buttons(step, number)}</footer>
  </main>`;
});

/** Steps that the user is just leaving, so that a second click does not skip the next one. */
const goingOn = new Set<Step>();

function buttons(step: Step, number: number) {
  const { key, next, last, back = 'Back' } = step;
  // Step 3 without a key gets `next-3`, while a step with a key gets `ai-next-` and that key. An
  // `id` in `next` takes precedence.
  const idOf = (way: 'back' | 'next') => (key ? `ai-${way}-${key}` : `${way}-${number}`);
  // `currentTarget` is taken out right away, because the browser resets it to null once the event
  // has been handled, long before the wait below ends.
  const goOn = async ({ currentTarget }: Event) => {
    if (goingOn.has(step)) return;
    goingOn.add(step);
    // `finally` releases the step even when the promise from `press` is rejected; otherwise its
    // button would ignore all further clicks.
    const isDone = await Promise.resolve(next?.press()).finally(() => goingOn.delete(step));
    if (isDone) return continueFrom(step);
    draw();
    // The focus falls back to the body when the focused element is disabled or removed. Only then
    // is it returned to the button, so a field that the user has moved to keeps it.
    if (document.activeElement === document.body) (currentTarget as HTMLElement | null)?.focus();
  };
  return html`${
    number > 1
      ? html`<button type="button" class="button quiet" id=${idOf('back')} ?disabled=${isHeld()} @click=${() => goTo(neighbour(-1))}>${icon('left')} ${back}</button>`
      : nothing
  }
    ${
      next
        ? html`<button type="button" class="button primary" id=${next.id ?? idOf('next')} ?disabled=${next.canPress?.() === false} @click=${goOn}>
            ${next.label()}
          </button>`
        : last?.()
    }`;
}

function draw(): void {
  panel.draw();
  sidebar.draw();
}

/**
 * `more` comes last and replaces whole properties, which is why the "Topics" step repeats the
 * label inside its own `next`.
 */
const asking = (label: string, asks: 'targeting' | 'replies', more: Partial<Step> = {}): Step => ({
  label,
  asks,
  // A function, because the platform that decides the text is still unknown when the steps are
  // built.
  title: () => textsOf(editor.agent, asks)?.title ?? '',
  subtitle: () => textsOf(editor.agent, asks)?.subtitle,
  body: () => questions(asks),
  next: { label: () => 'Save & Continue →', press: () => settle(asks) },
  ...more,
});

/** Saves the links to other agents before the user continues. */
async function arrange(): Promise<boolean> {
  const { agent, touched } = editor;
  const options = ['engageBeforeMessaging', 'followQualifiedProspects', 'linkedTwitterReplyAgentId'];
  // Also true for a finished agent if one of the three options was touched. If only its topics
  // were edited, `arrange` returns true without saving any links.
  const isNew = !agent.onboardingComplete || options.some((name) => touched.has(name));
  return agent.platform !== 'twitter-dm' || !isNew || saveXRelationshipOptions();
}

/**
 * Each of these is built once. `login` and `trial` are part of both paths, while `model` is a step
 * of the manual path and is handed to the review step in the other.
 */
const [model, login, trial] = [modelStep(draw), loginStep(draw), trialStep(draw)];
const manual = [
  skillStep(draw),
  personaStep(draw),
  asking('Topics', 'targeting', {
    next: { label: () => 'Save & Continue →', press: async () => (await settle('targeting')) && arrange() },
    enter: () => void loadCompanions(draw),
  }),
  asking('Replies', 'replies'),
];
const ai = [
  siteStep(draw),
  challengeStep(draw),
  aiSkillStep(),
  interviewStep(draw),
  reviewStep(draw, { modelStep: model, enter: () => void loadCompanions(draw), arrange }),
];
/**
 * The review is the last entry of `ai` and steps count from 1, so the length, now 5, is also its
 * number. A step added behind it in `ai` would make `begin` open the wrong one.
 */
const REVIEW = ai.length;
setSteps({ manual: [...manual, model, login, trial], ai: [...ai, login, trial] });
setOwnControls({
  productUrl: productControl,
  githubRepoPath: folderControl,
  githubToken: tokenControl,
  linkedRedditDmAgentId: redditDmControl,
  linkedTwitterReplyAgentId: xReplyControl,
});
setAwaited(isVoiceAwaited);
startProduct(draw);
startGithub(draw);
startBrowserFrame();
startSaving();
startOutsideChanges(draw);
onChange(draw);
onStep(() => {
  // Must come first, so that the searches below find the new step and not the one that was left.
  draw();
  // Scrolls to the top of the next step and moves the focus there, or into its first empty field.
  document.querySelector('.step')?.scrollTo(0, 0);
  (emptyField() ?? document.querySelector<HTMLElement>('.step'))?.focus();
});
tarvo.onOnboardingInit(begin);

document.title = 'Tarvo AI - Setup';
startPage([sidebar(), panel()]);

/** The first visible empty field. */
function emptyField(): HTMLElement | undefined {
  const fields = document.querySelectorAll<HTMLInputElement>('.step :is(input.input, textarea):enabled');
  const end = document.querySelector('.step')?.getBoundingClientRect().bottom ?? 0;
  // With the lower edge of the step at 700, an empty field that ends at 720 is passed over. If no
  // field fits, the caller focuses the step itself, which its `tabindex` of -1 allows.
  return [...fields].find(
    (field) => !field.value && field.checkVisibility() && field.getBoundingClientRect().bottom < end,
  );
}

const isOutreach = () => platformFacts(editor.agent.platform)?.purpose === 'message';

function begin(init: OnboardingInit): void {
  if (init.isNew) {
    // Cloned, so that editing this agent cannot alter lists or objects inside the shared
    // `NEW_AGENT`.
    editor.agent = { ...structuredClone(NEW_AGENT), agentId: init.agentId };
    readPreset();
    offerCompany();
  } else {
    // `isNew` is not a setting and is dropped, and `id` is called `agentId` in the editor.
    const { isNew: _, id, ...stored } = init;
    editor.agent = { ...structuredClone(stored), agentId: id };
    editor.isEdited = true;
    editor.isCommitted = true;
    editor.voiceBefore = stored.generatedPersona ?? '';
    if (stored.onboardingComplete) editor.siteDescribedAs = stored.personaBio ?? '';
    // Worked out from the stored cap: 20 gives true, while 0 or a missing cap, which becomes NaN,
    // gives false.
    editor.agent.connectionRequestDailyCapTouched = Number(stored.connectionRequestDailyCap) > 0;
    // No selected source means all of them, and the checkboxes show that.
    if (!stored.linkedinDiscoverySources?.length) delete editor.agent.linkedinDiscoverySources;
    // Follows the two adjustments above, so that they belong to the state with which later changes
    // are compared.
    setBaseline(editor.agent);
    // The site was not read yet, so its address is treated as still being typed.
    if (!stored.onboardingComplete && !stored.icpProfile && stored.productUrl && isOutreach()) {
      editor.typedAddress = stored.productUrl;
      editor.agent.productUrl = '';
    }
  }
  tarvo.trackEvent({ event: 'onboarding_started', properties: { is_new_agent: init.isNew } });
  // Needs the finished `editor.agent`, since it reads the provider, key and model from there.
  loadModel();
  const { buildMode, onboardingComplete, generatedPersona } = editor.agent;
  // Only an unfinished agent from the AI path returns to the review. Other stored agents open in
  // the manual steps, and new ones start with the AI path.
  if (!init.isNew && !onboardingComplete && buildMode === 'ai') {
    // The user left the set-up after the chat, possibly before the voice and the ideal customer were
    // generated. Existing lists come from the chat and are kept.
    if (!generatedPersona || !hasSuggestions() || editor.typedAddress) generate(editor.agent);
    skipInterview();
    takePath('ai', REVIEW);
  } else build(init.isNew ? 'ai' : 'manual');
}

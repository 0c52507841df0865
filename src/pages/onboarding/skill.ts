// The step in which the user chooses the new agent's skill.

import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { SKILLS, type Skill, type SkillKey } from '../../shared/shared.ts';
import { icon, logo, META, platformBrand, platformTile } from '../kit/kit.ts';
import { skillOf } from './answers.ts';
import { editor, takeSkill } from './editor.ts';
import { preview } from './preview/preview.ts';
import { leave } from './sidebar.ts';
import { currentPath, type Step } from './steps.ts';

/** The selected card. The agent gets the skill when the user continues. */
let picked: SkillKey = 'twitter-post';
/** The skill whose preview is open: usually the selected one. If the agent's skill cannot be changed, any. */
let lookedAt: SkillKey | undefined;
let draw = () => {};

export function skillStep(redraw: () => void): Step {
  draw = redraw;
  return {
    label: 'Skill',
    title: () => 'Which skill would you like to give this agent?',
    subtitle: () =>
      editor.agent.onboardingComplete
        ? 'An agent keeps its skill for life. Look at the others here, and add another agent for one of them.'
        : 'One skill per agent, so each one stays good at its job. Pick one to see exactly how it works.',
    body,
    next: {
      label: () => 'Save & Continue →',
      press() {
        // Also works for a skill from an earlier version, which has no card.
        if (!editor.agent.onboardingComplete) takeSkill(picked);
        editor.isCommitted = true;
        return true;
      },
    },
    enter() {
      showPicked();
      lookedAt = picked;
    },
  };
}

/** The same step for the set-up in a chat. */
export const aiSkillStep = (): Step => ({
  key: 'skill',
  label: 'Skill',
  eyebrow: '✦ AI build · Step 3 of 4',
  title: () => 'Which skill should it run?',
  subtitle: () =>
    'One skill per agent, so each one stays good at its job. Add more agents later for the rest.',
  body,
  next: {
    label: () => 'Continue →',
    press() {
      takeSkill(picked);
      return true;
    },
  },
  enter: showPicked,
});

function showPicked(): void {
  picked = skillOf(editor.agent);
  if (lookedAt) lookedAt = picked;
}

function pick(key: SkillKey): void {
  lookedAt = key;
  if (!editor.agent.onboardingComplete) {
    picked = key;
    if (currentPath() === 'manual') {
      tarvo.trackEvent({ event: 'onboarding_platform_selected', properties: { platform: key } });
    }
  }
  draw();
  // The list next to the preview is narrow, so the selected card may have moved out of view.
  document.querySelector('.skill:has(:checked)')?.scrollIntoView({ block: 'nearest' });
}

const GROUPS = Map.groupBy(Object.entries(SKILLS) as [SkillKey, Skill][], ([, { group }]) => group);

const body = () => [picker(), lookedAt ? preview(lookedAt) : nothing, wayToEmail()];

/** E-mail is not a skill, because campaigns have their own tab. This is the link to it. */
function wayToEmail() {
  if (editor.agent.onboardingComplete) return nothing;
  return html`<p class="hint way-to-email">
    ${icon('mail')} <b>Email outreach</b> is no skill of an agent. Its campaigns stand under
    <button type="button" class="link" id="btn-to-email" @click=${() => leave(() => tarvo.openDashboardOutreach(''))}>Outreach</button>.
  </p>`;
}

const picker = () => html`<div class="skills" role="radiogroup" aria-label="Skill">
  ${[...GROUPS].map(
    ([group, skills]) => html`<section>
      <h2>${logo(group === 'Meta' ? META : platformBrand(skills[0][0]))} ${group}</h2>
      ${skills.map(([key, skill]) => card(key, skill))}
    </section>`,
  )}
</div>`;

const card = (key: SkillKey, { label, about, isBeta }: Skill) => html`<label class="choice-card skill">
  ${platformTile(key)}
  <span>
    <b>${label}</b>${isBeta ? html`<span class="badge">Beta</span>` : nothing}
    <small>${about}</small>
  </span>
  <input
    type="radio"
    class="radio"
    name="platform"
    value=${key}
    .checked=${live(key === picked)}
    @change=${() => pick(key)}
  />
</label>`;

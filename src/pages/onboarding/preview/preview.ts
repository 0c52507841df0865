// The preview of what an agent with this skill does, next to the list of skills.

import { html, nothing } from 'lit-html';
import { keyed } from 'lit-html/directives/keyed.js';
import { SKILLS, type SkillKey } from '../../../shared/shared.ts';
import { platformTile } from '../../kit/kit.ts';
import type { Example, Preview, Stage } from './entry.ts';
import { linkedinComment, linkedinOutreach, linkedinPost } from './linkedin.ts';
import { facebook, instagram, instagramDm, threadsPost, threadsReply } from './meta.ts';
import { redditDm, redditPost, redditReply } from './reddit.ts';
import { xDm, xPost, xReply } from './x.ts';
import './preview.css';

/**
 * The `Record` type demands an entry for each `SkillKey`, so a new skill does not type-check until
 * it has a preview, and the lookup below needs no fallback.
 */
const PREVIEWS: Record<SkillKey, Preview> = {
  'twitter-post': xPost,
  'twitter-reply': xReply,
  'twitter-dm': xDm,
  'reddit-reply': redditReply,
  'reddit-post': redditPost,
  'reddit-dm': redditDm,
  'linkedin-post': linkedinPost,
  'linkedin-comment': linkedinComment,
  'linkedin-outreach': linkedinOutreach,
  instagram,
  'instagram-dm': instagramDm,
  'threads-post': threadsPost,
  'threads-reply': threadsReply,
  facebook,
};

/** Long lists of stages appear as quickly as short ones. */
const ENTRANCE_MS = 300;
/**
 * Keeps short lists brisk: four stages would get 300 / 3 = 100 ms each, but get 80.
 */
const MAX_BETWEEN_MS = 80;

/**
 * The list is keyed by skill. Another skill gets new elements, so its entrance starts afresh and
 * no stage stays open from the skill before. A redraw with the same skill keeps the elements, and
 * with them the stages that the user opened.
 */
export function preview(skill: SkillKey) {
  const { title, lede, facts, asks, stages } = PREVIEWS[skill];
  const { group, isBeta } = SKILLS[skill];
  // Ten stages give 300 / 9 ≈ 33 ms, so the last begins after 300 ms. The lower bound of 1 keeps
  // the divisor positive for a single stage or an empty list.
  const between = Math.min(MAX_BETWEEN_MS, ENTRANCE_MS / Math.max(1, stages.length - 1));
  return html`<aside class="card preview" id="skill-flow" aria-live="polite" aria-label="What this agent does">
    <header>
      ${platformTile(skill)}
      <p class="faint">${group}</p>
      <h2>${title} ${isBeta ? html`<span class="badge">Beta</span>` : nothing}</h2>
      <p class="dim">${lede}</p>
    </header>
    <dl>${facts.map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>
    <h3>What happens when enabled</h3>
    ${keyed(
      skill,
      html`<ol style="--between: ${between}ms">${stages.map((one, index) => stage(one, index, index === stages.length - 1))}</ol>`,
    )}
    <footer><b>You'll set up</b> <span class="dim">${asks}</span></footer>
  </aside>`;
}

/**
 * `index` counts from 0 for the delay, so the first stage does not wait, and from 1 for the number
 * shown.
 */
const stage = (
  { title, text, example }: Stage,
  index: number,
  isLast: boolean,
) => html`<li style="--turn: ${index}">
  <details ?open=${isLast}>
    <summary><i>${index + 1}</i>${title}</summary>
    <div>
      <p>${text}</p>
      ${example ? exampleOf(example) : nothing}
    </div>
  </details>
</li>`;

/**
 * `person` and `answers` are independent and may both be missing. The quote always comes last,
 * below whatever it refers to.
 */
const exampleOf = ({ quote, answers, person }: Example) => html`<figure class="well">
  <figcaption class="faint">Example preview</figcaption>
  ${
    person
      ? html`<p class="person"><b>${person.who}</b> <span class="badge good">Fit: ${person.fit}/100</span></p>
          <p class="faint">${person.about}</p>`
      : nothing
  }
  ${answers ? html`<blockquote><b>${answers.who}</b> ${answers.text}</blockquote>` : nothing}
  <p class="quote">${quote}</p>
</figure>`;

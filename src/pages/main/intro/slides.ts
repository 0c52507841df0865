// The texts on the slides of the welcome tour.

import { html, svg } from 'lit-html';
import { appLogo, type IconName, icon, platformBrand, platformTile } from '../../kit/kit.ts';

export interface Slide {
  key: string;
  eyebrow?: string;
  /** The headline, with one text for each line. */
  headline: string[];
  content(): unknown;
}

export function slides({ source, build }: { source(): unknown; build(): void }): Slide[] {
  return [
    {
      key: 'welcome',
      headline: ['Welcome to Tarvo AI'],
      content: () => html`${appLogo(72)}
        <p class="lead">Agents that find the people who need what you make, and talk to them in your voice.</p>
        <p>Your accounts, your words, your computer.</p>`,
    },
    {
      key: 'source',
      eyebrow: 'JUST ONE QUESTION',
      headline: ['Where did you hear about us?'],
      content: () => html`<p class="lead">Help us know where to invest our energy.</p>${source()}`,
    },
    {
      key: 'machine',
      eyebrow: 'HOW IT WORKS',
      headline: ['Your Machine is the Agent'],
      content: () => html`
        <div class="laptop" aria-hidden="true">
          ${['reddit', 'twitter', 'linkedin'].map((key) => platformTile(key, html`<i class="dot good live"></i>`))}
        </div>
        <p class="lead">Your agents run on this computer, in a browser of their own, for as long as it stays online.</p>
        <p class="banner">${icon('zap')}<span>Keep sleep mode off if you plan to run agents all day.</span></p>`,
    },
    {
      key: 'skills',
      eyebrow: 'YOUR SKILLS',
      headline: ['What you can do', 'with Tarvo'],
      content: () => html`
        <ul class="points">
          ${point('send', 'Targeted outreach by DM or email, drafted for your review')}
          ${point('heart', 'Helpful replies and comments where people ask')}
          ${point('cal', 'Regular updates about what you are building')}
        </ul>
        <ul class="platforms">${['twitter', 'instagram', 'linkedin', 'threads', 'reddit'].map(platform)}</ul>
        <p class="note">
          Credentials and outreach records stay on this device. AI providers get only the context that a text
          needs, and product analytics never include contacts or message content.
        </p>`,
    },
    {
      key: 'email',
      eyebrow: 'EMAIL OUTREACH',
      headline: ['One business brain.', 'Two ways to find buyers.'],
      content: () => html`
        <div class="modes">
          ${mode('globe', 'Explore the open web', 'Tarvo looks for companies that fit and for the person to write to.')}
          ${mode('users', 'Bring your own list', 'Tarvo researches everybody on it before the first word.')}
        </div>
        <ol class="flow">
          ${['Research', 'Find contact', 'Draft 1–3', 'Review', 'Their timezone'].map(
            (step, index) => html`<li style="--nth: ${index}">${step}</li>`,
          )}
        </ol>
        <p class="note">
          You connect a supported SMTP account with an app password or SMTP password. Every email waits for your
          review.
        </p>`,
    },
    {
      key: 'assistant',
      eyebrow: 'RIGHT WHERE YOU WORK',
      headline: ['Keep building.', 'Just ask Tarvo.'],
      content: () => html`
        <p class="lead">Run your agents from Claude Code or Codex.</p>
        <dl class="talk">
          ${TALK.map(
            ([ask, answer], index) =>
              html`<div style="--nth: ${index}"><dt>${ask}</dt><dd>${answer}</dd></div>`,
          )}
        </dl>
        <p class="note">“Connect Claude / Codex” in the menu under your name says how.</p>`,
    },
    {
      key: 'storefront',
      eyebrow: 'YOUR STOREFRONT',
      headline: ['Drive Visitors.', 'Convert on Your Site.'],
      content: () => html`${visitors()}
        <button class="button primary" @click=${build}>Build My First Agent →</button>`,
    },
  ];
}

const TALK = [
  ['Create a LinkedIn agent for my analytics tool.', 'Done. It drafts two posts a day for you to review.'],
  ['Show me the drafts waiting for review.', 'Three are waiting. The newest is about churn.'],
  ['Make the second one sound more personal.', 'It now opens with your own first launch.'],
  ['Schedule it for tomorrow at 9 am.', 'Scheduled for tomorrow, 9:00.'],
];

function point(name: IconName, text: string) {
  return html`<li>${icon(name)}${text}</li>`;
}

function platform(key: string, index: number) {
  return html`<li style="--nth: ${index}">${platformTile(key)}<span>${key === 'twitter' ? 'X' : platformBrand(key).name}</span></li>`;
}

function mode(name: IconName, title: string, text: string) {
  return html`<section class="card">${icon(name)}<h2>${title}</h2><p>${text}</p></section>`;
}

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul'];
const VISITORS = [12, 18, 17, 34, 47, 74, 108];

function visitors() {
  const points = VISITORS.map((count, month) => `${20 + month * 80},${136 - count}`);
  return html`<figure class="card visitors">
    <h2>Website Visitors</h2>
    <svg viewBox="0 0 520 168" role="img" aria-label="A line that rises from January to July">
      <path class="grid" d="M0 28H520M0 64H520M0 100H520M0 136H520" />
      <path class="area" d="M${points.join('L')}V136H20Z" />
      <path class="line" pathLength="1" d="M${points.join('L')}" />
      ${MONTHS.map((month, index) => svg`<text x=${20 + index * 80} y="160" text-anchor="middle">${month}</text>`)}
    </svg>
    <figcaption>Illustrative only. Results vary by niche and activity.</figcaption>
  </figure>`;
}

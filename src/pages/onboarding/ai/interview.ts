// The chat in which the agent is designed. It is kept as long as the page is open, even if the user returns
// to an earlier step.

import { html, nothing } from 'lit-html';
import {
  type AgentConfigDraft,
  answerTo,
  type ChatTurn,
  SKILLS,
  type SkillKey,
  webAddress,
} from '../../../shared/shared.ts';
import { type Chat, type ChatCard, createChat } from '../../kit/kit.ts';
import { isSame, skillOf } from '../answers.ts';
import { adoptedCompany } from '../company.ts';
import { editor } from '../editor.ts';
import { continueFrom, type Step } from '../steps.ts';
import { takeAddress } from './card-editor.ts';
import { statedGoal } from './challenge.ts';
import { forgetCompany, takeDraft } from './draft.ts';
import { generate } from './generating.ts';

/** After this many answers without a proposal, the user can continue without one. */
const ANSWERS_BEFORE_SKIP = 4;

let chat: Chat | undefined;
let proposed: AgentConfigDraft | null = null;
/** The card below the reply that contains the agent. */
let offer: ChatCard | undefined;
/** What the chat is about. */
let topic: Topic | undefined;
/** What the model was told when the chat began. */
let opening: object | undefined;
let hasFailed = false;
let draw = () => {};

interface Topic {
  skill: SkillKey;
  /** Empty when everything known about the company comes from the chat. */
  company: string;
}

function topicOf({ agent } = editor): Topic {
  const company = adoptedCompany()?.personaName ?? webAddress(agent.scrapedSite?.url) ?? '';
  return { skill: skillOf(agent), company };
}

const isOtherCompany = (before: Topic, { company } = topicOf()) =>
  before.company !== '' && before.company !== company;

export function interviewStep(redraw: () => void): Step {
  draw = redraw;
  const step: Step = {
    key: 'chat',
    label: 'Chat with AI',
    eyebrow: '✦ AI build · Step 4 of 4',
    title: () => "Let's nail down your voice",
    subtitle: () =>
      "A few quick questions. When I've got enough, I'll lock in your agent and show you everything for review.",
    body: () => html`<section class="interview" id="ai-chat-container">${chat?.view()}</section>`,
    get next() {
      const isReady = proposed || isTaken();
      if (!isReady && !isStuck()) return undefined;
      const label = isReady ? 'Review my agent →' : 'Continue with what we have →';
      return { id: 'ai-skip-to-review', label: () => label, press: review };
    },
    enter: () => open(() => review() && continueFrom(step)),
  };
  return step;
}

/** True if leaving the page would lose the chat. It is not stored until there is an agent. */
export const hasUnsavedChat = (): boolean => answers() > 0 && !editor.isCommitted;

const answers = () => chat?.getHistory().filter(({ role }) => role === 'user').length ?? 0;
const isStuck = () => hasFailed || answers() >= ANSWERS_BEFORE_SKIP;

/** The data from which the agent was last created. */
let taken: ReturnType<typeof sources> | undefined;
const sources = () => ({ proposed, ...topicOf() });
const isTaken = () => taken !== undefined && isSame(taken, sources());

/** For an agent whose set-up is resumed after the chat. */
export function skipInterview(): void {
  taken = sources();
}

/** If nothing has changed since the last visit, the user's changes on the review are kept. */
function review(): true {
  if (isTaken()) return true;
  takeAddress();
  if (taken && isOtherCompany(taken)) forgetCompany();
  taken = sources();
  takeDraft(proposed);
  generate(proposed);
  return true;
}

function open(goOn: () => void): void {
  const before = topic;
  topic = topicOf();
  if (chat && before && answers() > 0) {
    const news = newsSince(before, topic);
    if (!news) return;
    proposed = null;
    offer?.draw();
    chat.sendUser(news);
    return;
  }
  // Compares with what the chat began with, which works even if the model has not asked its first question
  // yet.
  const known = { ...topic, goal: statedGoal(), site: editor.agent.scrapedSite?.url };
  if (chat && isSame(known, opening)) return;
  opening = known;
  proposed = null;
  offer = undefined;
  const own = createChat({
    autoStart: true,
    placeholder: 'Reply…',
    onSend: (_, history) => ask(history),
    onAnswer() {
      if (!proposed) return;
      if (offer) offer.moveToEnd();
      else offer = own.addCard(() => (proposed ? card(goOn) : nothing));
    },
  });
  chat = own;
}

/** Tells the model what the user has changed in an earlier step. */
function newsSince(before: Topic, now: Topic): string {
  const { url } = editor.agent.scrapedSite ?? {};
  const { group, label } = SKILLS[now.skill];
  const news = [
    isOtherCompany(before, now) && `This is about another company now${url ? `: ${url}` : ''}.`,
    now.skill !== before.skill && `I have picked another skill: ${group}, ${label}.`,
  ];
  return news.filter(Boolean).join(' ');
}

async function ask(history: ChatTurn[]) {
  const { agent } = editor;
  const { scrapedSite = null, agentGoal, platform } = agent;
  const about = topic;
  const answer = await answerTo(
    tarvo.agentBuilderChat({ history, scrapedSite, userGoal: statedGoal(), agentGoal, platform }),
  );
  hasFailed = !answer.ok || !(answer.reply.trim() || answer.agentConfigDraft);
  // A proposal for the earlier topic is useless.
  if (answer.ok && answer.agentConfigDraft && isSame(about, topic)) proposed = answer.agentConfigDraft;
  draw();
  if (!answer.ok) throw new Error(answer.error || 'Chat error');
  if (hasFailed) throw new Error('The model had nothing to say. Try again, or continue with what we have.');
  return { ...answer, reply: answer.reply || "Here's what I'd suggest." };
}

const card = (goOn: () => void) => html`<section class="chat-card well" aria-label="Your agent is ready">
  <h3>✦ Your agent is ready</h3>
  <p class="dim">I've got everything I need. Take a look at what I'd set up — you can tweak any field.</p>
  <footer><button type="button" class="button small" @click=${goOn}>Review my agent →</button></footer>
</section>`;

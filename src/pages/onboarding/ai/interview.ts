// The conversation in which the agent takes shape. It lives as long as the page: a user who goes back to an
// earlier step finds it as it was.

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
import { goOnFrom, type Step } from '../steps.ts';
import { takeAddress } from './card-editor.ts';
import { statedGoal } from './challenge.ts';
import { forgetCompany, takeDraft } from './draft.ts';
import { generate } from './generating.ts';

/** After this many answers, a model that has not proposed an agent may never do so. */
const PATIENCE = 4;

let chat: Chat | undefined;
let proposed: AgentConfigDraft | null = null;
/** The card under the reply that came with the agent. */
let offer: ChatCard | undefined;
/** What the conversation is about. */
let topic: Topic | undefined;
/** What the model knew when the conversation began. */
let opening: object | undefined;
let hasFailed = false;
let draw = () => {};

interface Topic {
  skill: SkillKey;
  /** Empty when all that is known of the company was said in the conversation. */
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
    enter: () => open(() => review() && goOnFrom(step)),
  };
  return step;
}

/** True while leaving would lose the conversation: it is not stored before there is an agent. */
export const isUnheard = (): boolean => answers() > 0 && !editor.isCommitted;

const answers = () => chat?.getHistory().filter(({ role }) => role === 'user').length ?? 0;
const isStuck = () => hasFailed || answers() >= PATIENCE;

/** What the agent was last made from. */
let taken: ReturnType<typeof sources> | undefined;
const sources = () => ({ proposed, ...topicOf() });
const isTaken = () => taken !== undefined && isSame(taken, sources());

/** For an agent whose set-up is resumed: it has been through the conversation. */
export function skipInterview(): void {
  taken = sources();
}

/** A user who only looked back keeps what they changed on the review. */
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
  // A slow model may still be at its first question.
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
  // An agent for an earlier topic is of no use.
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

// The conversation in which the agent takes shape. It lives as long as the page: whoever looks at an earlier step
// finds it where it was.

import { html, nothing } from 'lit-html';
import { type AgentConfigDraft, answerTo, type ChatTurn, SKILLS } from '../../../shared/shared.ts';
import { type Chat, type ChatCard, createChat } from '../../kit/kit.ts';
import { skillOf } from '../answers.ts';
import { editor } from '../editor.ts';
import { goOnFrom, type Step } from '../steps.ts';
import { statedGoal } from './challenge.ts';
import { takeDraft } from './draft.ts';
import { generate } from './generating.ts';

/** A model that still has not proposed an agent by then may never do so. */
const PATIENCE = 4;

let chat: Chat | undefined;
let proposed: AgentConfigDraft | null = null;
/** Under the reply that came with the agent. */
let offer: ChatCard | undefined;
/** What the conversation is about. */
let skill = '';
let hasFailed = false;
let draw = () => {};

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

/** What was said there is kept by nobody before there is an agent. */
export const isUnheard = (): boolean => answers() > 0 && !editor.isCommitted;

const answers = () => chat?.getHistory().filter(({ role }) => role === 'user').length ?? 0;
const isStuck = () => hasFailed || answers() >= PATIENCE;

/** What the agent was made of last. */
let taken: unknown[] | undefined;
const sources = () => [proposed, editor.agent.scrapedSite, editor.agent.platform];
const isTaken = () => taken !== undefined && sources().every((source, index) => source === taken?.[index]);

/** An agent whose set-up was left has been through this. */
export function skipInterview(): void {
  taken = sources();
}

/** Whoever only looked back keeps what they changed on the review. */
function review(): true {
  if (isTaken()) return true;
  taken = sources();
  takeDraft(proposed);
  generate(proposed);
  return true;
}

function open(goOn: () => void): void {
  const wanted = skillOf(editor.agent);
  const isOther = skill !== wanted;
  skill = wanted;
  if (chat && answers() > 0) {
    if (!isOther) return;
    proposed = null;
    offer?.draw();
    const { group, label } = SKILLS[wanted];
    chat.sendUser(`I have picked another skill: ${group}, ${label}.`);
    return;
  }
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

async function ask(history: ChatTurn[]) {
  const { agent } = editor;
  const { scrapedSite = null, agentGoal, platform } = agent;
  const about = skill;
  const answer = await answerTo(
    tarvo.agentBuilderChat({ history, scrapedSite, userGoal: statedGoal(), agentGoal, platform }),
  );
  hasFailed = !answer.ok || !(answer.reply.trim() || answer.agentConfigDraft);
  // An agent for the skill that was picked before is of no use.
  if (answer.ok && answer.agentConfigDraft && about === skill) proposed = answer.agentConfigDraft;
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

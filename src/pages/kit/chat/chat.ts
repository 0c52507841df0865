// A chat with the model. It knows nothing about agents: its owner sends the messages, and adds cards below an
// answer. The messages, cards and a half-typed text are kept as long as the chat object exists, wherever it
// is shown.

import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { createRef, ref } from 'lit-html/directives/ref.js';
import { repeat } from 'lit-html/directives/repeat.js';
import type { ChatTurn } from '../../../shared/shared.ts';
import { icon } from '../icon.ts';
import { region } from '../region.ts';
import { messageText } from './message-text.ts';

export interface ChatAnswer {
  reply?: string;
  quickReplies?: string[];
}

export interface ChatOptions<Answer extends ChatAnswer> {
  /** Gets the whole chat, ending with the user's new message. Throws a message for the user. */
  onSend(text: string, history: ChatTurn[]): Promise<Answer>;
  /** Called when the reply is visible, which is the time to add cards for it. */
  onAnswer?(answer: Answer): void;
  initialMessages?: ChatTurn[];
  placeholder?: string;
  /** Whether the model writes first. */
  autoStart?: boolean;
}

export interface ChatCard {
  draw(): void;
  /** Moves the card below the latest messages. */
  moveToEnd(): void;
}

export interface Chat {
  /** The chat, for use in a template. */
  view(): unknown;
  /** Sends a text as if the user had typed it. Does not wait for the current answer. */
  sendUser(text: string): Promise<void>;
  pushAssistant(text: string): void;
  addCard(template: () => unknown): ChatCard;
  getHistory(): ChatTurn[];
  focus(): void;
}

/** After this time, the user needs more than three dots. */
const SLOW_MS = 5000;

interface Entry {
  key: number;
  template(): unknown;
}

export function createChat<Answer extends ChatAnswer>(options: ChatOptions<Answer>): Chat {
  const { onSend, onAnswer, initialMessages = [], placeholder = 'Type a message…', autoStart } = options;
  const history: ChatTurn[] = [];
  const thread = createRef<HTMLElement>();
  const field = createRef<HTMLTextAreaElement>();
  let entries: Entry[] = [];
  let chips: string[] = [];
  let typed = '';
  let pending = 0;
  /** Requests the failed answer again. */
  let again: (() => void) | undefined;
  let isSlow = false;
  let lastKey = 0;

  const messages = region(
    () => html`${repeat(
      entries,
      ({ key }) => key,
      ({ template }) => template(),
    )}
    ${pending > 0 ? html`<p class="bubble typing" role="status" aria-label="Answering…"><i></i><i></i><i></i>${isSlow ? html`<span class="dim">Still thinking. A model on this computer may take a minute.</span>` : nothing}</p>` : nothing}
    ${
      again
        ? html`<div class="chips"><button type="button" class="button small" @click=${again}>${icon('refresh')} Try again</button></div>`
        : nothing
    }
    ${
      chips.length > 0
        ? html`<p class="chips">${chips.map((text) => html`<button type="button" class="button small" @click=${() => tap(text)}>${text}</button>`)}</p>`
        : nothing
    }`,
  );
  const input = region(
    () => html`<textarea class="input" rows="1" autocomplete="off" autofocus aria-label=${placeholder} placeholder=${placeholder}
        .value=${live(typed)} ?disabled=${pending > 0} ${ref(field)}
        @input=${(event: Event) => {
          typed = (event.target as HTMLTextAreaElement).value;
        }}
        @keydown=${onKey}></textarea>
      <button class="button primary" ?disabled=${pending > 0}>${icon('send')} Send</button>`,
  );

  function draw(): void {
    messages.draw();
    input.draw();
    const end = thread.value?.lastElementChild;
    if (end) thread.value?.scrollTo({ top: thread.value.scrollHeight });
  }

  function add(template: () => unknown): Entry {
    const entry = { key: ++lastKey, template };
    entries = [...entries, entry];
    return entry;
  }

  function say({ role, content }: ChatTurn): void {
    const isUser = role === 'user';
    const text = messageText(content);
    add(() => html`<p class="bubble ${isUser ? 'mine' : ''}">${text}</p>`);
  }

  function keep(turn: ChatTurn): void {
    history.push(turn);
    say(turn);
  }

  /** Shows the answer, or why there is none. */
  async function ask(text: string, otherwise: string, told?: (answer: Answer) => void): Promise<void> {
    pending++;
    again = undefined;
    draw();
    const slow = setTimeout(() => {
      isSlow = true;
      draw();
    }, SLOW_MS);
    try {
      const answer = await onSend(text, [...history]);
      chips = (answer.quickReplies ?? []).filter((chip) => typeof chip === 'string' && chip.trim());
      const offered = chips.length > 0 && { quickReplies: chips };
      keep({ role: 'assistant', content: answer.reply || otherwise, ...offered });
      told?.(answer);
    } catch (error) {
      say({ role: 'assistant', content: `⚠ ${(error as Error)?.message || 'Something went wrong.'}` });
      again = () => ask(text, otherwise, told);
    } finally {
      clearTimeout(slow);
      isSlow = false;
      pending--;
      draw();
      if (pending === 0) chat.focus();
    }
  }

  function tap(text: string): void {
    if (pending === 0) chat.sendUser(text);
  }

  function submit(event?: Event): void {
    event?.preventDefault();
    if (pending > 0 || !typed.trim()) return;
    const text = typed;
    typed = '';
    chat.sendUser(text);
  }

  function onKey(event: KeyboardEvent): void {
    const isPlain = !event.shiftKey && !event.ctrlKey && !event.metaKey && !event.altKey;
    if (event.key === 'Enter' && isPlain && !event.isComposing) submit(event);
  }

  const chat: Chat = {
    view: () => html`<div class="chat-root">
      <div class="chat-thread" role="log" tabindex="0" aria-label="Conversation" ${ref(thread)}>${messages()}</div>
      <form class="chat-input" @submit=${submit}>${input()}</form>
    </div>`,
    async sendUser(text) {
      const content = text.trim();
      if (!content) return;
      chips = [];
      keep({ role: 'user', content });
      await ask(content, '…', onAnswer);
    },
    pushAssistant(content) {
      keep({ role: 'assistant', content });
      draw();
    },
    addCard(template) {
      const entry = add(template);
      draw();
      return {
        draw: () => messages.draw(),
        moveToEnd() {
          entries = [...entries.filter((one) => one !== entry), entry];
          draw();
        },
      };
    },
    getHistory: () => [...history],
    focus: () => field.value?.focus({ preventScroll: true }),
  };

  for (const turn of initialMessages) keep({ ...turn, role: turn.role === 'user' ? 'user' : 'assistant' });
  if (autoStart && initialMessages.length === 0) ask('', 'Hi! How can I help?');
  return chat;
}

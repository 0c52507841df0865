// The conversation with one person. The site shows it inside a shadow root.

import { say } from './composer.ts';
import { settings } from './settings.ts';

interface Said {
  id: number;
  from: string;
  text: string;
}

/**
 * Swaps the content of the main column for a new host element, without loading a page. The name in
 * data-chat is what drawChat uses for its requests. With the chat setting 'person', the address,
 * the host and the requests all belong to somebody_else instead of the person who was clicked.
 */
export function openChat(person: string): void {
  const main = document.querySelector('[data-testid="primaryColumn"]') as HTMLElement;
  const with_ = settings.chat === 'person' ? 'somebody_else' : person;
  history.pushState(null, '', `/i/chat/${with_}`);
  const host = document.createElement('div');
  host.dataset.chat = with_;
  host.dataset.testid = 'xchatEmbedRoute';
  main.replaceChildren(host);
  drawChat(host);
}

/**
 * Draws into a host that comes either from openChat or from the server's chat page. Each host can
 * be drawn only once, because attachShadow throws on an element that already has a shadow root.
 */
export async function drawChat(host: HTMLElement): Promise<void> {
  const person = host.dataset.chat ?? '';
  const address = `/i/api/chat/${person}`;
  const { isClosed, messages } = (await (await fetch(address)).json()) as {
    isClosed: boolean;
    messages: Said[];
  };
  const root = host.attachShadow({ mode: 'open' });
  root.innerHTML = `<link rel="stylesheet" href="/static/site.css">
    <div data-testid="dm-conversation-header"><a href="/${person}">@${person}</a></div>
    <div data-testid="dm-message-list"></div>
    ${
      isClosed
        ? '<button class="button">Use X number</button>'
        : `<form data-testid="dm-composer-form"><textarea data-testid="dm-composer-textarea"
           placeholder="Start a new message"></textarea></form>`
    }`;
  const list = root.querySelector('[data-testid="dm-message-list"]') as HTMLElement;
  const add = ({ id, from, text }: Said) => {
    const bubble = document.createElement('div');
    bubble.dataset.testid = `message-${id}`;
    bubble.className = from === settings.name ? 'bubble own' : 'bubble';
    const words = document.createElement('span');
    words.dataset.testid = `message-text-${id}`;
    // A message with empty text gets an empty image of 90 by 60 pixels.
    words.append(text || new Image(90, 60));
    const status = document.createElement('div');
    status.textContent = from === settings.name ? 'Seen' : '';
    bubble.append(words, status);
    list.append(bubble);
  };
  // The editor appears before the earlier messages.
  setTimeout(() => messages.forEach(add), 30);

  const editor = root.querySelector('textarea');
  // A closed chat has no textarea, so nothing is attached then.
  editor?.addEventListener('keydown', async (event) => {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    const text = editor.value.trim();
    // With 'key', Enter is swallowed and the text stays in the editor.
    if (!text || settings.chat === 'key') return;
    // With 'answer', the message is sent but the editor keeps its text and no bubble appears. With
    // 'message', the editor is emptied and only the bubble is missing.
    if (settings.chat !== 'answer') editor.value = '';
    try {
      const answer = await fetch(address, { method: 'POST', body: JSON.stringify({ text }) });
      const said = await answer.json();
      if (settings.chat !== 'message' && settings.chat !== 'answer') add(said);
    } catch {
      say('Message failed to send.');
    }
  });
}

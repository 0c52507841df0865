// The conversation with one person, on its own host. Its parts are drawn again soon after they appear.

import type { ChatTrouble } from '../../letters.ts';

interface Said {
  id: number;
  from: string;
  text: string;
}

/** The site has several texts for people who accept no messages. */
const CLOSED: ((person: string) => string)[] = [
  (person) => `u/${person} isn't accepting messages.`,
  (person) => `You can't start a chat with u/${person}.`,
  (person) => `u/${person} is not accepting chat requests.`,
  () => 'Unable to send messages to this account.',
];

const STYLE = '<link rel="stylesheet" href="/static/site.css">';

/**
 * An element of this class can be connected only once, because a second `attachShadow` on it
 * throws.
 */
export class ChatRoom extends HTMLElement {
  async connectedCallback(): Promise<void> {
    const { person = '', name = '', trouble } = this.dataset;
    const root = this.attachShadow({ mode: 'open' });
    const address = `/svc/chat/${person}`;
    const { isClosed, messages } = (await (await fetch(address)).json()) as {
      isClosed: boolean;
      messages: Said[];
    };
    // The length of the name picks the text, so a person gets the same one each time: `alice` has
    // 5 letters, 5 % 4 is 1, and the second text appears.
    root.innerHTML = `${STYLE}<h1>${person}</h1><div class="timeline"></div>
      ${isClosed ? `<p>${CLOSED[person.length % CLOSED.length](person)}</p>` : '<rs-message-composer></rs-message-composer>'}`;
    const list = root.querySelector('.timeline') as HTMLElement;
    const add = ({ id, from, text }: Said) => {
      // With the trouble `unnamed`, messages lack the element name by which a reader of the page
      // could find them.
      const event = document.createElement(trouble === 'unnamed' ? 'div' : 'rs-timeline-event');
      event.dataset.id = `${id}`;
      event.className = from === name ? 'bubble own' : 'bubble';
      // A message without text is shown as an image.
      event.append(text || new Image(90, 60));
      list.append(event);
    };
    messages.forEach(add);
    // The event does not bubble, so the listener has to be on the composer itself. A closed
    // conversation has none.
    root.querySelector('rs-message-composer')?.addEventListener('send-message', async (event) => {
      const { text, done } = (event as CustomEvent<{ text: string; done(): void }>).detail;
      // The editor is emptied before the request starts, so it says nothing about success. With
      // `answer` the text stays in it, although the message is still sent.
      if (trouble !== 'answer') done();
      const answer = await fetch(address, { method: 'POST', body: JSON.stringify({ text }) });
      if (!answer.ok) {
        const notice = document.createElement('p');
        notice.textContent = await answer.text();
        // With any other trouble the message was accepted, but the page does not show it.
        root.append(notice);
      } else if (!trouble || trouble === 'unnamed') add(await answer.json());
    });
  }
}

export class MessageComposer extends HTMLElement {
  connectedCallback(): void {
    this.attachShadow({ mode: 'open' });
    this.draw();
    // The second drawing replaces the text field and the button. Text typed within the first 60 ms
    // is lost, and references to the old elements no longer lead to the visible ones.
    setTimeout(() => this.draw(), 60);
  }

  draw(): void {
    const root = this.shadowRoot as ShadowRoot;
    // New elements have no handlers, so the lines below must run after every drawing.
    root.innerHTML = `${STYLE}<textarea name="message" placeholder="Message"></textarea>
      <button class="button" aria-label="Send message">Send</button>`;
    const editor = root.querySelector('textarea') as HTMLTextAreaElement;
    const trouble = this.closestRoom()?.dataset.trouble as ChatTrouble | undefined;
    const send = () => {
      const text = editor.value.trim();
      if (!text) return;
      const done = () => {
        editor.value = '';
      };
      this.dispatchEvent(new CustomEvent('send-message', { detail: { text, done } }));
    };
    editor.onkeydown = (event) => {
      if (event.key !== 'Enter' || event.shiftKey) return;
      // This comes before the check for trouble, so with `key` the Enter key neither sends nor
      // starts a new line.
      event.preventDefault();
      if (trouble !== 'key') send();
    };
    (root.querySelector('button') as HTMLButtonElement).onclick = send;
  }

  /**
   * The composer sits in the shadow root of the room, whose host is the room. Directly in a
   * document there is no host, and the result is undefined.
   */
  closestRoom(): HTMLElement | undefined {
    return (this.getRootNode() as ShadowRoot).host as HTMLElement | undefined;
  }
}

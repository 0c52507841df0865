// The conversation with one person: in a corner of any page, or on its own page. Its editor appears before
// the earlier messages, and Enter sends.

import { createEditor } from '../../feed/client/editor.ts';

/**
 * Read once, when the module loads, from the attribute that page() in pages.ts writes: the
 * double's current trouble plus the visitor's name. A trouble that is switched on later therefore
 * reaches this script only after the next page load. Without the attribute the object is empty and
 * nothing goes wrong.
 */
const settings: {
  name?: string;
  chat?: 'key' | 'answer' | 'message' | 'person';
  opensPages?: boolean;
  writesTooMuch?: boolean;
} = JSON.parse(document.body.dataset.settings ?? '{}');

interface Said {
  from: string;
  text: string;
}

export function openConversation(person: string): void {
  if (settings.opensPages) {
    location.href = `/direct/t/${person}/`;
    return;
  }
  // The selector takes only a direct child of body, so an older dock goes away while a chat inside
  // main stays.
  document.querySelector('body > .chat')?.remove();
  const dock = document.createElement('section');
  dock.className = 'chat dock';
  document.body.append(dock);
  drawChat(dock, settings.chat === 'person' ? 'somebody_else' : person);
}

export async function drawChat(place: HTMLElement, person: string): Promise<void> {
  const address = `/api/direct/${person}`;
  const header = document.createElement('header');
  const link = document.createElement('a');
  link.href = `/${person}/`;
  link.textContent = person;
  header.append(link);
  const list = document.createElement('div');
  list.className = 'bubbles';
  const add = ({ from, text }: Said) => {
    const bubble = document.createElement('div');
    bubble.dir = 'auto';
    bubble.className = from === settings.name ? 'bubble own' : 'bubble';
    bubble.textContent = text;
    list.append(bubble);
  };
  place.replaceChildren(header, list);
  const earlier: Said[] = await (await fetch(address)).json();

  // Created only after the fetch above has been answered, so the header and the empty list stand
  // alone until then.
  const editor = createEditor('Message', () => {});
  editor.element.removeAttribute('aria-label');
  editor.element.dataset.lexicalEditor = 'true';
  editor.element.addEventListener('keydown', async (event) => {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    const text = editor.text();
    // With 'key' the key press is swallowed: no line break, no request, and the text stays in the
    // editor.
    if (!text || settings.chat === 'key') return;
    // Emptied before the request starts, so the text is gone even if the site then refuses it.
    if (settings.chat !== 'answer') editor.fill('');
    if (settings.writesTooMuch) add({ from: settings.name ?? '', text });
    const answer = await fetch(address, { method: 'POST', body: JSON.stringify({ text }) });
    if (settings.writesTooMuch) return warn();
    if (answer.ok && !['message', 'answer'].includes(settings.chat ?? '')) add(await answer.json());
  });
  place.append(editor.element);
  // For 30 ms the editor stands under an empty list, so a present editor does not mean that the
  // earlier messages can be read.
  setTimeout(() => earlier.forEach(add), 30);
}

function warn(): void {
  const notice = document.createElement('div');
  notice.role = 'dialog';
  notice.textContent = 'Try Again Later. We limit how often you can do certain things.';
  document.body.append(notice);
}

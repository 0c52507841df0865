// A conversation in the corner of the page.

import { createEditor } from '../../feed/client/editor.ts';
import { button, send, settings } from './settings.ts';

/**
 * Removes an open conversation first, so the page holds at most one. The new one is added to the
 * page before its earlier messages are fetched, so it can be used while they are on their way.
 */
export async function openChat(to: string, name: string): Promise<void> {
  document.querySelector('.msg-overlay-conversation-bubble')?.remove();
  const chat = document.createElement('div');
  chat.className = 'msg-overlay-conversation-bubble';
  const person = document.createElement('a');
  person.href = `/in/${to}/`;
  person.textContent = name;
  const list = document.createElement('ul');
  list.className = 'msg-s-message-list';
  const add = (from: string, text: string) => {
    const event = document.createElement('li');
    event.className = 'msg-s-message-list__event';
    event.textContent = `${from}: ${text}`;
    list.append(event);
  };
  const submit = button('Send', async () => {
    if (settings.loses === 'click') return;
    submit.disabled = true;
    const text = editor.text();
    if (await send('messages', { to, text })) {
      add(settings.name ?? '', text);
      editor.fill('');
    }
    // Sets the button from what is left in the editor: disabled after a success, which emptied it,
    // and enabled again after a failure, which kept the text for another attempt.
    draw();
  });
  submit.className = 'button msg-form__send-button';
  const draw = () => {
    submit.disabled = !editor.text();
  };
  // The button's handler and draw both read this constant, so neither may run before it is set.
  const editor = createEditor('Write a message…', draw, { takesAtOnce: 0 });
  editor.element.classList.add('msg-form__contenteditable');
  chat.append(person, list, editor.element, submit);
  document.body.append(chat);
  draw();
  const earlier = await fetch(`/voyager/messages?with=${encodeURIComponent(to)}`);
  for (const { name, text } of await earlier.json()) add(name, text);
}

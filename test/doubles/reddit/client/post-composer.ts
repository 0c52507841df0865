// The composer for new posts. Unsent text comes back the next time.

import { createEditor, fill, written } from './editor.ts';
import { ask, say } from './talk.ts';

export class PostComposer extends HTMLElement {
  private readonly body = createEditor();

  connectedCallback(): void {
    // Moving the element connects it again. Without this, `attachShadow` would throw.
    if (this.shadowRoot) return;
    const root = this.attachShadow({ mode: 'open' });
    const flairs: string[] = JSON.parse(this.getAttribute('flairs') ?? '[]');
    root.innerHTML = `<link rel="stylesheet" href="/static/site.css"><form class="composer card">
      <textarea name="title" aria-label="Title" rows="1" maxlength="300" placeholder="Title"></textarea>
      <div class="flairs"><button type="button" class="plain" id="reddit-post-flair-button" data-picker>Post flair</button>
        <span data-chosen></span><div role="listbox" hidden></div></div>
      <div class="tools"><button type="submit" class="button" id="inner-post-submit-button">Post</button></div></form>`;
    // The result is not checked, so every selector used below must match something in the markup
    // above.
    const find = <T extends HTMLElement>(selector: string) => root.querySelector(selector) as T;
    const form = find<HTMLFormElement>('form');
    const title = find<HTMLTextAreaElement>('textarea');
    const send = find<HTMLButtonElement>('[type="submit"]');
    const chosen = find('[data-chosen]');
    const list = find('[role="listbox"]');
    this.body.setAttribute('name', 'body');
    this.body.setAttribute('aria-label', 'Post body text field');
    // The row with the submit button has to stay the last child of the form, because the editor is
    // placed before it.
    form.lastElementChild?.before(this.body);

    list.append(
      ...flairs.map((name, number) => {
        const option = document.createElement('div');
        Object.assign(option, { role: 'option', textContent: name, className: 'plain' });
        option.dataset.flairId = `flair-${number}`;
        option.onclick = () => {
          // The visible name is also the stored choice: submitting reads it from here. Another
          // option replaces it.
          chosen.textContent = name;
          list.hidden = true;
        };
        return option;
      }),
    );
    find('.flairs').hidden = flairs.length === 0;
    find('[data-picker]').onclick = () => {
      list.hidden = !list.hidden;
    };

    // There is one draft for each subreddit. It holds the title and the text, but not the flair.
    const key = `post:${this.getAttribute('subreddit')}`;
    const kept = JSON.parse(localStorage.getItem(key) ?? '{}');
    title.value = kept.title ?? '';
    fill(this.body, kept.text ?? '');
    // Only the title is required. The disabled button also serves as the lock against sending
    // twice, since `onsubmit` checks it.
    const draw = (busy = false) => {
      send.disabled = busy || title.value.trim() === '';
    };
    // Input from the title and from the editor both bubble up to the form. The editor's own
    // listener has run by then, so the draft holds the text after its conversion.
    form.addEventListener('input', () => {
      const text = written(this.body);
      localStorage.setItem(key, JSON.stringify({ title: title.value, text }));
      draw();
    });
    // Must be true before the page moves on, or the browser would ask whether to leave although
    // the post was sent.
    let isLeaving = false;
    addEventListener('beforeunload', (event) => {
      if (!isLeaving && title.value.trim()) event.preventDefault();
    });
    form.onsubmit = async (event) => {
      event.preventDefault();
      if (send.disabled) return;
      draw(true);
      const answer = await ask('post', {
        subreddit: this.getAttribute('subreddit'),
        title: title.value,
        text: written(this.body),
        flair: chosen.textContent || undefined,
      });
      const text = await answer.text();
      // A successful answer with text holds the address to open next. Success without text is
      // treated like 504 below: the button stays disabled and the draft is kept.
      if (answer.ok && text) {
        localStorage.removeItem(key);
        isLeaving = true;
        location.assign(text);
        return;
      }
      // The result is unknown, so the page keeps waiting.
      if (answer.ok || answer.status === 504) return;
      // After any other failure the button works again, and the title and text are still there for
      // another try.
      draw();
      if (text) say(text);
    };
    draw();
  }
}

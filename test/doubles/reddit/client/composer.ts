// The composer for comments. Unsent text comes back the next time.

import { createEditor, fill, written } from './editor.ts';
import { ask, say } from './talk.ts';

/** For answers to a comment and, inside a `ComposerHost`, for answers to the post. */
export class CommentComposer extends HTMLElement {
  readonly editor = createEditor();
  readonly send = document.createElement('button');

  connectedCallback(): void {
    if (this.shadowRoot) return;
    const root = this.attachShadow({ mode: 'open' });
    root.innerHTML = `<link rel="stylesheet" href="/static/site.css"><form class="composer">
      <div class="tools"><button type="button" class="plain">Cancel</button></div></form>`;
    Object.assign(this.send, { type: 'submit', className: 'button', textContent: 'Comment' });
    this.send.id = 'comment-composer-submit-button';
    const form = root.querySelector('form') as HTMLFormElement;
    // The site has editors inside and outside of shadow roots.
    if (this.hasAttribute('parent')) {
      form.prepend(document.createElement('slot'));
      this.append(this.editor);
    } else form.prepend(this.editor);
    form.lastElementChild?.append(this.send);

    form.onsubmit = (event) => {
      event.preventDefault();
      this.submit('button');
    };
    this.editor.addEventListener('input', () => {
      localStorage.setItem(this.draft, written(this.editor));
      this.draw();
    });
    this.editor.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      this.submit('keys');
    });
    (form.querySelector('.tools button') as HTMLElement).onclick = () => this.close();
    this.draw();
  }

  open(): void {
    this.removeAttribute('collapsed');
    fill(this.editor, localStorage.getItem(this.draft) ?? '');
    this.draw();
    this.editor.focus();
  }

  close(): void {
    this.remove();
  }

  /** Adds the new comment below the one that it answers. A `ComposerHost` adds it below the post. */
  show(comment: DocumentFragment): void {
    this.parentElement?.querySelector(':scope > .answers')?.prepend(comment);
  }

  private get draft(): string {
    return `draft:${this.getAttribute('parent') || this.getAttribute('post')}`;
  }

  private draw(busy = false): void {
    this.send.disabled = busy || written(this.editor) === '';
    this.editor.contentEditable = String(!busy);
  }

  private async submit(by: 'keys' | 'button'): Promise<void> {
    if (this.send.disabled) return;
    this.draw(true);
    const [post, parent] = ['post', 'parent'].map((name) => this.getAttribute(name) ?? undefined);
    const answer = await ask('comment', { post, parent, text: written(this.editor), by });
    const text = await answer.text();
    if (answer.ok) {
      localStorage.removeItem(this.draft);
      this.show(document.createRange().createContextualFragment(text));
      this.close();
      return;
    }
    // The result is unknown, so the composer keeps waiting.
    if (answer.status === 504) return;
    this.draw();
    this.editor.focus();
    if (text) say(text);
  }
}

/** The closed composer below the post. It opens after a real click, but not after one from a script. */
export class ComposerHost extends HTMLElement {
  connectedCallback(): void {
    const trigger = document.createElement('faceplate-textarea-input');
    trigger.dataset.testid = 'trigger-button';
    trigger.textContent = 'Join the conversation';
    const composer = new CommentComposer();
    composer.setAttribute('post', this.getAttribute('post') ?? '');
    composer.setAttribute('collapsed', '');
    composer.close = () => {
      composer.setAttribute('collapsed', '');
      fill(composer.editor, '');
      trigger.hidden = false;
    };
    composer.show = (comment) => document.querySelector('#comments')?.prepend(comment);
    trigger.onclick = ({ isTrusted }) => {
      if (!isTrusted) return;
      trigger.hidden = true;
      composer.open();
    };
    this.replaceChildren(trigger, composer);
  }
}

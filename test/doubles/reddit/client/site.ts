// The script for the pages of the stand-in.

import { ChatRoom, MessageComposer } from './chat.ts';
import { CommentComposer, ComposerHost } from './composer.ts';
import { PostComposer } from './post-composer.ts';
import { ask, say } from './talk.ts';

/** Loads part of the page when the reader comes near it, or clicks on it. */
class Partial extends HTMLElement {
  connectedCallback(): void {
    // The button works for lazy parts too, without waiting for the observer.
    this.querySelector('button')?.addEventListener('click', () => this.load());
    if (this.getAttribute('loading') !== 'lazy') return;
    const eye = new IntersectionObserver(([{ isIntersecting }]) => {
      // An observer also reports once at the start, when the element may still be out of view.
      if (!isIntersecting) return;
      // Stops watching before the request, so that scrolling back and forth does not load the part
      // twice.
      eye.disconnect();
      this.load();
    });
    eye.observe(this);
  }

  async load(): Promise<void> {
    const answer = await fetch(this.getAttribute('src') ?? '');
    // The answer takes the place of this element. It can end with another such element, as
    // `commentList` does, and so the reader can go on step by step.
    this.replaceWith(document.createRange().createContextualFragment(await answer.text()));
  }
}

class JoinButton extends HTMLElement {
  connectedCallback(): void {
    const root = this.attachShadow({ mode: 'open' });
    root.innerHTML = '<link rel="stylesheet" href="/static/site.css"><button class="button"></button>';
    const button = root.querySelector('button') as HTMLButtonElement;
    const draw = () => {
      button.textContent = this.hasAttribute('joined') ? 'Joined' : 'Join';
    };
    button.onclick = async () => {
      // `toggleAttribute` returns the new state, so the server is told the wanted state and not
      // merely that it changed. The page does not wait for the answer.
      const join = this.toggleAttribute('joined');
      draw();
      await ask('join', { name: this.getAttribute('name'), join });
    };
    draw();
  }
}

// This has to come before the host of the composer: defining the host upgrades those already on
// the page at once, and they call `new CommentComposer()`, which throws for a class that is not
// registered.
customElements.define('shreddit-composer', CommentComposer);
customElements.define('comment-composer-host', ComposerHost);
customElements.define('r-post-composer', PostComposer);
customElements.define('faceplate-partial', Partial);
customElements.define('shreddit-join-button', JoinButton);
customElements.define('rs-message-composer', MessageComposer);
customElements.define('rs-room', ChatRoom);

// One listener on the document also covers comments that are loaded later. Clicks inside a shadow
// root arrive with its host as the target, so buttons in there are not found here.
document.addEventListener('click', ({ target }) => {
  const button = (target as Element).closest('button');
  if (button?.dataset.vote) vote(button);
  const comment = button?.closest('shreddit-comment');
  if (comment && button?.hasAttribute('data-answer')) answer(comment);
});

// A shortcut with a single letter, active wherever nobody is typing.
document.addEventListener('keydown', (event) => {
  // The first element of the path is the one that has the focus even inside a shadow root, where
  // `target` would name only the host.
  const [element] = event.composedPath() as HTMLElement[];
  if (event.ctrlKey || event.metaKey || element.isContentEditable || element.matches?.('input, textarea'))
    return;
  const direction = { a: 1, z: -1 }[event.key];
  // Votes on the first match in the page. For other keys the direction is undefined and no button
  // matches.
  const button = document.querySelector<HTMLElement>(`[data-vote="${direction}"]`);
  if (button) vote(button);
  if (event.key === '?') say('A votes up, Z votes down.');
});

async function vote(button: HTMLElement): Promise<void> {
  const votes = button.closest('[data-thing]') as HTMLElement;
  const before = votes.querySelector<HTMLElement>('[aria-pressed="true"]');
  const worth = (of: HTMLElement | null) => Number(of?.dataset.vote ?? 0);
  // Pressing the active button again withdraws the vote.
  const now = before === button ? null : button;
  before?.setAttribute('aria-pressed', 'false');
  now?.setAttribute('aria-pressed', 'true');
  const score = votes.querySelector('[data-score]') as HTMLElement;
  // With an upvote and a score of 10, a downvote gives 10 - 1 - 1 = 8, and a second click on the
  // upvote gives 10 + 0 - 1 = 9.
  score.textContent = `${Number(score.textContent) + worth(now) - worth(before)}`;
  await ask('vote', { id: votes.dataset.thing, vote: worth(now) });
}

function answer(comment: Element): void {
  // The first match is the row of this comment, because its answers come after it.
  const row = comment.querySelector('shreddit-comment-action-row');
  // A composer is already open here, so a second click adds none.
  if (row?.nextElementSibling?.matches('shreddit-composer')) return;
  const composer = new CommentComposer();
  composer.setAttribute('post', comment.getAttribute('postid')?.slice(3) ?? '');
  composer.setAttribute('parent', comment.getAttribute('thingid')?.slice(3) ?? '');
  // The attributes must be set before this line, as connecting the composer reads `parent` to
  // choose its layout. `open` must follow it, because only a connected editor can take the focus.
  row?.after(composer);
  composer.open();
}

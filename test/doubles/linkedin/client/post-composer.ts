// The composer for posts. It is a dialog, which some users get inside a shadow root. A picture is first shown
// for editing.

import { createEditor } from '../../feed/client/editor.ts';
import { button, openDialog, say, send, settings } from './settings.ts';

/**
 * draw, choosePhoto and submit are function declarations, so they can be handed over before their
 * place in the code. Closing the dialog discards the text and the picture, because both belong to
 * this call.
 */
export function openPostComposer(): void {
  const outlet = document.querySelector('#interop-outlet') as HTMLElement;
  const root = settings.shadow ? shadowOf(outlet) : outlet;
  const dialog = openDialog('Create post', root);
  let image: string | undefined;

  const editor = createEditor('Text editor for creating content', draw, settings);
  editor.element.classList.add(settings.shadow ? 'ProseMirror' : 'ql-editor');
  const preview = document.createElement('img');
  preview.className = 'picture';
  const photo = button('', choosePhoto, 'Add a photo');
  const post = button('Post', submit);
  post.className = 'button share-actions__primary-action';
  const close = button('×', () => dialog.remove(), 'Dismiss');
  // Kept as a list so that the same elements, with their text and handlers, can return after the
  // picture was edited.
  const composer = [close, editor.element, preview, photo, post];
  dialog.append(...composer);
  draw();
  editor.element.focus();

  function draw(): void {
    // A picture alone does not enable the button; there must be text.
    post.disabled = !editor.text();
    preview.hidden = !image;
    if (image) preview.src = image;
  }

  function choosePhoto(): void {
    const input = document.createElement('input');
    input.type = 'file';
    input.accept = 'image/gif,image/jpeg,image/png';
    input.hidden = true;
    dialog.append(input);
    input.onchange = () => {
      const reader = new FileReader();
      reader.onload = () => {
        image = String(reader.result);
        draw();
        const look = document.createElement('h2');
        look.textContent = 'Editor';
        const next = button('Next', () => {
          dialog.replaceChildren(...composer);
          draw();
        });
        dialog.replaceChildren(look, preview, next);
      };
      // Without a chosen file, nothing is read and the composer stays as it is.
      const [file] = input.files ?? [];
      if (file) reader.readAsDataURL(file);
    };
    input.click();
  }

  async function submit(): Promise<void> {
    if (settings.loses === 'click') return;
    post.disabled = true;
    const written = await send<{ url: string }>('posts', { text: editor.text(), image });
    // Enables the button again if there is still text. After a failure the dialog stays open for
    // another attempt.
    draw();
    if (!written) return say('Something went wrong. Please try again.');
    dialog.remove();
    say('Post successful.', { label: 'View post', url: written.url });
  }
}

/**
 * An element accepts a shadow root just once, so a later composer uses the first one again. The
 * page's styles do not reach inside, hence the separate link.
 */
function shadowOf(outlet: HTMLElement): ShadowRoot {
  if (outlet.shadowRoot) return outlet.shadowRoot;
  const root = outlet.attachShadow({ mode: 'open' });
  const styles = document.createElement('link');
  styles.rel = 'stylesheet';
  styles.href = '/static/site.css';
  root.append(styles);
  return root;
}

// The settings for pictures, for sites where a post can have one.

import { html, nothing } from 'lit-html';
import type { ImageProvider } from '../../../shared/shared.ts';
import { choiceCards } from '../../kit/kit.ts';
import { change, editor } from '../editor.ts';
import { detectLocalModels, IMAGE_HELP, localModelCards } from './local-models.ts';

/**
 * Offers pictures for posts on `linkedin-post` and `threads-post` agents and draws nothing for the
 * others. Every drawing reads the answers from `editor.agent`, and the handlers write them back
 * with `change`. Ticking the box reveals the provider cards, and `ollama-img` adds local model
 * cards and a text field, which both write `ollamaImageModel`.
 */
const CARDS = [
  {
    value: 'ollama-img',
    name: 'Local model (Ollama)',
    badge: 'Free & private',
    text: 'Runs on your machine. Use any image-capable model you have installed (e.g. llava, sdxl).',
  },
  {
    value: 'openai-img',
    name: 'OpenAI DALL-E 3',
    badge: 'High quality',
    text: 'Uses your OpenAI API key (same one as text model if you chose OpenAI above). ~$0.04 per image.',
  },
];

export function imageSection(draw: () => void) {
  const { platform, generateImages = false, imageProvider, ollamaImageModel = '' } = editor.agent;
  if (platform !== 'linkedin-post' && platform !== 'threads-post') return nothing;
  // Reads the agent anew, because the `imageProvider` taken above still holds the value from
  // before the click.
  const detect = () => editor.agent.imageProvider === 'ollama-img' && detectLocalModels(draw);
  const toggle = ({ target }: Event) => {
    // Writes only this flag, so an earlier provider and model are kept and shown again when the
    // box is ticked later. In that case no card is clicked, so the search for local models has to
    // start here.
    change({ generateImages: (target as HTMLInputElement).checked });
    detect();
  };
  const choose = (value: string) => {
    change({ imageProvider: value as ImageProvider });
    detect();
  };
  // The cards use the same list of installed models as the text model's choice. A name that is not
  // listed can be typed instead; it is trimmed, so " llava " is stored as "llava".
  const local = () => html`${localModelCards({
    id: 'li-img-model',
    title: 'Select an image model',
    waiting: 'Detecting image models...',
    chosen: ollamaImageModel,
    help: IMAGE_HELP,
    choose: (name) => change({ ollamaImageModel: name }),
  })}
    <input
      class="input"
      id="li-ollama-image-model"
      aria-label="Model name"
      placeholder="Model name (e.g. llava)"
      spellcheck="false"
      .value=${ollamaImageModel}
      @input=${({ target }: InputEvent) => change({ ollamaImageModel: (target as HTMLInputElement).value.trim() })}
    />`;
  return html`<section class="question" id="li-image-section">
    <h2 class="part">Image model <span class="faint">(optional)</span></h2>
    <p class="hint">
      Attach an AI-generated image to each post. Ollama (local) is free; OpenAI uses DALL-E 3 with your key. Claude doesn't
      support image generation.
    </p>
    <label class="check">
      <input type="checkbox" id="li-generate-images" .checked=${generateImages} @change=${toggle} />
      <span>Generate images for posts</span>
    </label>
    ${
      generateImages
        ? [
            choiceCards({
              name: 'img-model',
              label: 'Image model',
              cards: CARDS,
              chosen: imageProvider ?? '',
              choose,
            }),
            imageProvider === 'ollama-img' ? local() : nothing,
          ]
        : nothing
    }
  </section>`;
}

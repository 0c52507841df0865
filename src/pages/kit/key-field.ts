// A field for API keys and other secrets. A stored key is masked; the user can show, copy or replace it.

import { html, noChange, nothing } from 'lit-html';
import { AsyncDirective } from 'lit-html/async-directive.js';
import { directive } from 'lit-html/directive.js';
import { type IconName, icon } from './icon.ts';

export interface KeyField {
  /** Accessible name. */
  label: string;
  placeholder: string;
  key: string;
  /** The key is unchanged since it was stored, so it is masked until the first change. */
  isStored: boolean;
  /** Whether typed characters are shown as dots. */
  isSecret?: boolean;
  /**
   * Called with the typed text without spaces around it; empty when the user wants to replace the stored key.
   */
  change(key: string): void;
}

const COPIED_MS = 1200;

class Field extends AsyncDirective {
  options: KeyField | undefined;
  isRevealed = false;
  isCopied = false;

  override render(options: KeyField): unknown {
    this.options = options;
    return this.field();
  }

  field(): unknown {
    if (!this.options) return noChange;
    const { label, placeholder, key, isStored, isSecret = false, change } = this.options;
    const typed = ({ target }: InputEvent) => change((target as HTMLInputElement).value.trim());
    return html`<span class="key-field">
      <input
        class="input ${isStored ? 'stored' : ''}"
        type=${isSecret && !isStored ? 'password' : 'text'}
        aria-label=${label}
        placeholder=${placeholder}
        autocomplete="off"
        spellcheck="false"
        ?readonly=${isStored}
        .value=${isStored && !this.isRevealed ? masked(key) : key}
        @input=${typed}
      />
      ${isStored ? this.buttons() : nothing}
    </span>`;
  }

  buttons(): unknown {
    const button = (name: string, look: IconName, press: (event: Event) => void, state = '') =>
      html`<button type="button" class="icon-button quiet small ${state}" aria-label=${name} data-tip=${name} @click=${press}>${icon(look)}</button>`;
    const reveal = () => this.show({ isRevealed: !this.isRevealed });
    return html`<span class="key-buttons">
      ${this.isRevealed ? button('Hide', 'hidden', reveal) : button('Reveal', 'eye', reveal)}
      ${button('Copy', this.isCopied ? 'check' : 'copy', () => this.copy(), this.isCopied ? 'copied' : '')}
      ${button('Replace', 'pencil', (event) => this.replace(event))}
    </span>`;
  }

  show(state: Partial<Pick<Field, 'isRevealed' | 'isCopied'>>): void {
    Object.assign(this, state);
    if (this.isConnected) this.setValue(this.field());
  }

  async copy(): Promise<void> {
    const key = this.options?.key ?? '';
    const isCopied = await navigator.clipboard.writeText(key).then(
      () => true,
      () => false,
    );
    if (!isCopied) return;
    this.show({ isCopied });
    setTimeout(() => this.show({ isCopied: false }), COPIED_MS);
  }

  replace(event: Event): void {
    const input = (event.target as Element).closest('.key-field')?.querySelector('input');
    this.isRevealed = false;
    this.options?.change('');
    input?.focus();
  }
}

export const keyField = directive(Field) as (options: KeyField) => unknown;

/** Shows some characters of long keys, at most half of them, so that users can tell them apart. */
function masked(key: string): string {
  if (key.length <= 8) return '•'.repeat(key.length);
  const shown = Math.min(10, Math.floor(key.length / 2));
  const last = Math.floor(shown * 0.4);
  return key.slice(0, shown - last) + '•'.repeat(key.length - shown) + key.slice(-last);
}

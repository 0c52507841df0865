// A button that starts a long task. While the task runs, the button is disabled and has another label.

import { html, noChange, nothing } from 'lit-html';
import { AsyncDirective } from 'lit-html/async-directive.js';
import { directive } from 'lit-html/directive.js';

export interface WorkButton {
  label: unknown;
  /** The label while the task is running. */
  waiting?: string;
  /** More classes besides `button`. */
  look?: string;
  id?: string;
  disabled?: boolean;
  /** Tooltip, such as why the button is disabled. */
  tip?: string;
  run(): Promise<unknown>;
}

class Working extends AsyncDirective {
  options: WorkButton | undefined;
  busy = false;

  override render(options: WorkButton): unknown {
    this.options = options;
    return this.button();
  }

  button(): unknown {
    if (!this.options) return noChange;
    const { label, waiting, look = '', id, tip, disabled = false } = this.options;
    return html`<button type="button" id=${id ?? nothing} class="button ${look}" ?disabled=${this.busy || disabled} aria-busy=${this.busy} data-tip=${tip ?? nothing} @click=${(event: Event) => this.work(event)}>${
      (this.busy && waiting) || label
    }</button>`;
  }

  async work(event: Event): Promise<void> {
    if (this.busy || !this.options) return;
    const button = event.currentTarget as HTMLElement;
    const hadFocus = document.activeElement === button;
    this.busy = true;
    this.setValue(this.button());
    try {
      await this.options.run();
    } finally {
      this.busy = false;
      if (this.isConnected) this.setValue(this.button());
      // A disabled button loses the focus, and the next Tab would start at the top of the page.
      if (hadFocus && document.activeElement === document.body) button.focus();
    }
  }
}

export const workButton = directive(Working) as (options: WorkButton) => unknown;

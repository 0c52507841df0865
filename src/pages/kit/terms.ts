// The terms of use, for reading. The user accepts them when the first agent is started.

import { html } from 'lit-html';
import { TERMS_VERSION } from '../../shared/shared.ts';
import { openModal } from './modal.ts';
import './terms.css';

/**
 * The order here is the numbering that the reader sees, since each entry becomes an item of an
 * ordered list. lit inserts the strings as text, so markup in them would appear literally.
 */
const SECTIONS: [title: string, paragraphs: string[]][] = [
  [
    'The service',
    [
      'Tarvo AI runs agents on your own computer. They read, write and send through the accounts that you sign in to, in your name and at your pace.',
      'Texts are written by language models. They can be wrong: what your agents publish is yours, so read what they draft, above all while an agent is new.',
      'What your agents know and whom they wrote to stays on this computer. The provider of the language model that you choose receives what it needs to write.',
    ],
  ],
  [
    'Acceptable use',
    [
      'Use only accounts that belong to you or that you may act for, and keep to the rules of each platform and to the law where you and your recipients live.',
      'Do not use Tarvo AI to deceive, to harass, or to send messages to people who asked not to hear from you.',
      'Platforms may limit or close accounts that break their rules. The daily limits help, but the responsibility stays with you.',
    ],
  ],
  [
    'Changes to these terms',
    [
      'When these terms change, the new version is shown here, and you are asked to accept it before you set up the next agent.',
    ],
  ],
  ['Contact', ['Questions about these terms reach us through “Give feedback” in the menu under your name.']],
];

/** `version` is the version that the user is asked to accept. */
export function showTermsModal(version = TERMS_VERSION): void {
  // Recorded on every call, before the dialog opens, with the same version that the dialog
  // displays. It notes that the terms were opened; nothing here stores an acceptance.
  tarvo.trackEvent({ event: 'terms_viewed', properties: { terms_version: version } });
  openModal({
    id: 'terms-modal',
    title: 'Terms & Conditions',
    // `version` changes only the number in the first line. The sections and the date beside it are
    // fixed, so whoever edits the texts has to update that date by hand, and passing an older
    // version does not bring back older texts.
    body: () => html`<div class="terms">
      <p class="faint">Last updated: July 14, 2026 · Version ${version}</p>
      <ol>
        ${SECTIONS.map(
          ([title, paragraphs]) =>
            html`<li><h3>${title}</h3>${paragraphs.map((text) => html`<p>${text}</p>`)}</li>`,
        )}
      </ol>
    </div>`,
  });
}

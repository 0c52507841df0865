// The Outreach tab: the e-mail workspace.

import { html } from 'lit-html';
import { emptyState } from '../../kit/kit.ts';
import { type MainTab, tabHeader } from '../tabs.ts';

export const outreachTab: MainTab = {
  key: 'outreach',
  label: 'Outreach',
  icon: 'send',
  mark: () => html`<span class="badge">Beta</span>`,
  content: () => html`
    ${tabHeader('Outreach')}
    ${emptyState({ icon: 'send', text: 'Outreach by e-mail is still to come.' })}`,
};

// The Analytics tab.

import { html } from 'lit-html';
import { emptyState } from '../../kit/kit.ts';
import { type MainTab, tabHeader } from '../tabs.ts';

export const analyticsTab: MainTab = {
  key: 'runs',
  label: 'Analytics',
  icon: 'chart',
  content: () => html`
    ${tabHeader('Analytics', 'See who your agents reached and how.')}
    ${emptyState({ icon: 'chart', text: 'Numbers and charts are still to come.' })}`,
};

// The Schedule tab.

import { html } from 'lit-html';
import { emptyState } from '../../kit/kit.ts';
import { type MainTab, tabHeader } from '../tabs.ts';

export const scheduleTab: MainTab = {
  key: 'calendar',
  label: 'Schedule',
  icon: 'cal',
  content: () => html`
    ${tabHeader('Schedule', 'See what your agents posted, and plan when they post next.')}
    ${emptyState({ icon: 'cal', text: 'The calendar is still to come.' })}`,
};

// The onboarding page, where agents will be set up.

import { html } from 'lit-html';
import { emptyState, startPage, workButton } from '../kit/kit.ts';
import './onboarding.css';

startPage(
  html`<main>${emptyState({
    icon: 'sparkle',
    text: 'Setting up agents is still to come.',
    action: workButton({ label: 'Back to Agents', run: () => tarvo.openDashboard() }),
  })}</main>`,
);

// The first question for a new campaign: does the agent look for people, or does the user have a list?

import { html, nothing } from 'lit-html';
import { type Overlay, openModal } from '../../kit/kit.ts';
import { openOutreachProfileModal, outreachProfile } from '../business-profile/business-profile.ts';
import { listWork } from './lists.ts';
import { openCampaignWizard } from './wizard/wizard.ts';
import './chooser.css';

/**
 * A campaign needs a business profile. Without one, the profile's modal opens instead and the
 * function ends, so the user has to start again from the button afterwards.
 */
export function openPathChooser(): void {
  if (!outreachProfile()) {
    openOutreachProfileModal();
    return;
  }
  // `modal` is declared further down. That works because this runs on a click, when openModal has
  // already returned.
  const findPeople = () => {
    modal.close();
    openCampaignWizard();
  };
  // The event is sent before the import begins, so it also counts users who then choose no file.
  const useList = () => {
    modal.close();
    tarvo.trackEvent({ event: 'outreach_campaign_create_started', properties: { source_mode: 'csv' } });
    listWork()?.importList();
  };
  const modal: Overlay = openModal({
    id: 'campaign-path-modal',
    kicker: 'New campaign',
    title: 'How do you want to find prospects?',
    subtitle: 'Choose a starting point. Both paths create personalized drafts for your review.',
    size: 'wide',
    sticky: true,
    // The upload path is offered once setListWork has been called. Until then the modal shows the
    // web path alone, which is why useList can call importList with `?.` and never leave a dead
    // button.
    body: () => html`<div class="campaign-paths">
      ${path({
        title: 'Find prospects on the web',
        text: 'Describe who you want to reach. Tarvo recommends research sources, finds qualified companies and contacts, then prepares drafts.',
        when: 'You need a new prospect list',
        go: 'Build a research campaign →',
        take: findPeople,
      })}
      ${
        listWork()
          ? path({
              title: 'Upload an existing list',
              text: 'Import a CSV of companies or contacts. Tarvo maps the columns, enriches missing details, researches each prospect, and prepares drafts.',
              when: 'You already have leads or accounts',
              go: 'Upload a CSV →',
              take: useList,
            })
          : nothing
      }
    </div>
    <p class="faint">Nothing sends automatically. Every email enters the review queue first.</p>`,
  });
  // Not reached when the profile is missing, so that case does not count as an opened chooser.
  tarvo.trackEvent({ event: 'outreach_campaign_path_chooser_opened' });
}

/**
 * `when` continues the words "Best when". `take` is handed to the click listener as a bare
 * function, so it must not rely on `this` being the Path.
 */
interface Path {
  title: string;
  text: string;
  when: string;
  go: string;
  take(): void;
}

function path({ title, text, when, go, take }: Path) {
  return html`<button class="well" @click=${take}>
    <b>${title}</b>
    <span>${text}</span>
    <small>Best when <em>${when}</em></small>
    <span class="link">${go}</span>
  </button>`;
}

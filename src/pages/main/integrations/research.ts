// The setting that allows agents to read people's public LinkedIn profiles.

import { html } from 'lit-html';
import { answerTo } from '../../../shared/shared.ts';
import { checkField, type Form } from '../../kit/kit.ts';
import { type Place, type Section, statusLine } from './section.ts';

export function researchSection(place: Place): Section {
  const status = statusLine(place);
  const values = { enabled: false };

  async function change({ enabled = false }: Partial<typeof values>): Promise<void> {
    values.enabled = enabled;
    place.draw();
    const answer = await answerTo(tarvo.setLinkedinResearch({ enabled }));
    if (answer.ok) return status.say('✓ Saved');
    values.enabled = !enabled;
    status.fail(answer.error, 'Could not save');
  }
  const form: Form<typeof values> = { name: 'research', values, change };

  return {
    fill({ linkedinResearch }) {
      values.enabled = linkedinResearch.enabled;
      status.say('');
    },
    template: () => html`<section aria-labelledby="research-title">
      <h3 id="research-title">Person research</h3>
      ${checkField(form, {
        label: 'Use public LinkedIn pages for personalization.',
        name: 'enabled',
        hint: 'When a prospect has a LinkedIn URL, their public profile is fetched logged out, never with your LinkedIn login, for extra signals. When the page is private, research goes on with the web.',
      })}
      ${status.template()}
    </section>`,
  };
}

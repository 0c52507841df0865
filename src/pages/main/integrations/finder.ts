// The service that finds unpublished e-mail addresses, and its daily limit.

import { html, nothing } from 'lit-html';
import { answerTo, type EnrichmentProvider, type IntegrationsView } from '../../../shared/shared.ts';
import { choiceField, type Form, textField, workButton } from '../../kit/kit.ts';
import { type Place, type Section, statusLine, typed } from './section.ts';

const SERVICES: Record<EnrichmentProvider, string> = { hunter: 'Hunter.io', apollo: 'Apollo.io' };
const CHOICES = [['', 'Off'], ...Object.entries(SERVICES)] as const;
const USUAL_CAP = 50;
const CAPS = [1, 1000] as const;

export function finderSection(place: Place): Section {
  const status = statusLine(place);
  const values = { service: '' as EnrichmentProvider | '', apiKey: '', dailyCap: '' };
  let stored: IntegrationsView['enrichment'] = { provider: null, providers: {} };
  let isTouched = false;
  const setup = () => (values.service ? stored.providers[values.service] : undefined);
  const section: Section = { fill, template, isChanged: () => isTouched };

  function fill({ enrichment }: IntegrationsView): void {
    stored = enrichment;
    isTouched = false;
    values.apiKey = '';
    choose(enrichment.provider ?? '');
  }

  function choose(service: EnrichmentProvider | ''): void {
    // Each service has its own key. If a key was typed before a service was selected, it is used for this
    // one.
    if (values.service) values.apiKey = '';
    values.service = service;
    values.dailyCap = String(setup()?.dailyCap || USUAL_CAP);
    const { callsToday = 0, trouble } = setup() ?? {};
    if (trouble) status.fail(trouble, '');
    else status.say(service ? `${callsToday} lookups used today` : '');
  }

  const form: Form<typeof values> = {
    name: 'finder',
    values,
    change(changes) {
      isTouched = true;
      if (changes.service !== undefined) return choose(changes.service);
      Object.assign(values, changes);
      place.draw();
    },
  };

  async function test(): Promise<void> {
    status.say('Testing…');
    const asked = { provider: values.service || 'hunter', apiKey: typed(values.apiKey) } as const;
    const { service } = values;
    const answer = await answerTo(tarvo.testEnrichment(asked));
    // The user has selected another service, so this result must not be shown.
    if (service !== values.service) return;
    if (!answer.ok) return status.fail(answer.error, 'Test failed');
    const { account, used = 0, available } = answer;
    const lookups = available === undefined ? '' : ` — ${used}/${available} lookups used`;
    status.say(`✓ Connected as ${account}${lookups}`);
  }

  async function save(): Promise<void> {
    // A key cannot be stored without a service.
    if (!values.service && typed(values.apiKey))
      return status.fail('Choose the provider of this key first', '');
    const [min, max] = CAPS;
    const answer = await answerTo(
      tarvo.setEnrichmentSettings({
        provider: values.service || null,
        apiKey: typed(values.apiKey),
        dailyCap: Math.min(Math.max(Math.trunc(Number(values.dailyCap)) || USUAL_CAP, min), max),
      }),
    );
    if (!answer.ok) return status.fail(answer.error, 'Could not save');
    await place.refill(section);
    status.say(values.service ? '✓ Saved' : 'Email finder turned off');
  }

  function template() {
    const { service } = values;
    const key = setup();
    const placeholder = service ? `Your ${SERVICES[service]} API key` : 'Your API key';
    const losesKeys = service === '' && Object.values(stored.providers).some(({ hasKey }) => hasKey);
    return html`<section aria-labelledby="finder-title">
      <h3 id="finder-title">Email finding</h3>
      <p class="dim">When a prospect's email can't be found on their website, look it up with your own provider account. Used only as a fallback by email outreach agents.</p>
      <div class="fields">
        ${choiceField(form, { label: 'Provider', name: 'service', options: CHOICES })}
        ${textField(form, {
          label: 'API key',
          name: 'apiKey',
          type: 'password',
          placeholder: key?.hasKey ? `Key saved (${key.keyHint}) — enter to replace` : placeholder,
        })}
        ${textField(form, { label: 'Daily cap', name: 'dailyCap', type: 'number', range: CAPS })}
      </div>
      ${losesKeys ? html`<p class="remark">Saved like this, the keys that are stored will be removed.</p>` : nothing}
      <div class="work">
        ${workButton({ label: 'Test key', run: status.after(test) })}
        ${workButton({ label: 'Save', look: isTouched ? 'primary' : '', run: status.after(save) })}
        ${status.template()}
      </div>
    </section>`;
  }

  return section;
}

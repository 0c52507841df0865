// The fields of the business profile, in the order in which a campaign needs them.

import { html } from 'lit-html';
import { checkField, choiceField, type Form, textField } from '../../kit/kit.ts';
import { mailboxChoices } from '../mailboxes/mailboxes.ts';
import type { ProfileForm } from './form.ts';

/**
 * Lays out the inputs of the profile in four titled sections, which the modal shows in its review
 * step. No values are kept here: each field gets the form and the name of one of its values, while
 * the values themselves and the handling of changes belong to the form object in modal.ts. Whether
 * the name and the description are sufficient is decided on saving, by problemOf in form.ts. The
 * example address is shared with the modal, which uses it as the placeholder of its first step.
 */
export const SITE_EXAMPLE = 'https://northwind.example';

/**
 * Each `name` has to be a key of ProfileForm, because fieldsOf stores the form's values under the
 * same names. A new input therefore also needs a key in ProfileFields, a starting value in
 * profileForm and, if it can be read from a web site, a line in fromSite. The limits in `longest`
 * are given only here, such as 120 for the name and 1200 for the description; fieldsOf and
 * problemOf do not look at them. mailboxChoices is called on each draw, which is why the modal
 * draws again when the mailboxes change.
 */
export function profileFields(form: Form<ProfileForm>) {
  return html`<div class="profile-form">
    <p class="well reusable"><b>Reusable context</b> This profile never runs on its own. Every campaign starts with a copy of it, and finds its own people.</p>
    ${section(
      'Business',
      'What every campaign should understand before it researches anyone.',
      html`<div class="pair">
          ${textField(form, {
            label: 'Business or product name',
            name: 'businessName',
            longest: 120,
            placeholder: 'Tarvo AI',
            first: true,
          })}
          ${textField(form, { label: 'Product website', name: 'productUrl', type: 'url', placeholder: SITE_EXAMPLE })}
        </div>
        ${textField(form, {
          label: 'What you do',
          name: 'businessDescription',
          rows: 3,
          longest: 1200,
          placeholder: 'Describe the product, who it helps, and the problem it solves.',
        })}`,
    )}
    ${section(
      'Messaging foundation',
      'The facts and positioning campaigns can draw from.',
      html`${textField(form, {
        label: 'Proof points',
        name: 'proofPoints',
        rows: 3,
        longest: 1200,
        placeholder: 'Results, customer examples, traction, credentials, or differentiators.',
      })}
      ${textField(form, {
        label: 'Default offer',
        name: 'offer',
        rows: 2,
        longest: 600,
        placeholder: 'What you normally offer or ask prospects to consider.',
      })}
      ${textField(form, {
        label: 'Voice and style',
        name: 'voiceProfile',
        rows: 3,
        longest: 1200,
        placeholder: 'How emails should sound: concise, warm, technical, founder-led…',
      })}
      ${textField(form, {
        label: 'Who you are reaching',
        name: 'icpDescription',
        rows: 3,
        longest: 1200,
        hint: 'The default audience for new campaigns. Each campaign can narrow it.',
        placeholder: 'Small service businesses in the US northeast. Avoid agencies and enterprise.',
      })}
      ${textField(form, {
        label: 'What emails should achieve',
        name: 'messageGoal',
        longest: 240,
        hint: 'The default call to action for new campaigns.',
        placeholder: 'Get them to try a free demo',
      })}`,
    )}
    ${section(
      'Email defaults',
      'Campaigns inherit these settings, then remain independently editable.',
      html`<div class="pair">
          ${textField(form, { label: 'Default tone', name: 'emailTone' })}
          ${textField(form, {
            label: 'Email signature',
            name: 'signature',
            longest: 240,
            hint: 'For sending accounts without a signature of their own.',
            placeholder: 'Maya, founder of Northwind',
          })}
        </div>
        ${choiceField(form, {
          label: 'Default sending account',
          name: 'emailAccountId',
          options: mailboxChoices(),
          hint: 'New campaigns start with this mailbox. Each campaign can use a different one.',
        })}
        ${textField(form, {
          label: 'Default contact-quality rules',
          name: 'contactQualityRules',
          rows: 2,
          longest: 600,
          placeholder:
            'Prefer named decision-makers; avoid personal emails; require a public business signal…',
        })}
        ${checkField(form, {
          label: 'Allow generic inboxes as a last resort',
          name: 'allowRoleAddresses',
          hint: 'Use addresses such as hello@ or info@ only when no named contact is available.',
          look: 'check',
        })}`,
    )}
    ${section(
      html`Writing examples <span class="badge">Optional</span>`,
      'Stable examples guide every campaign; learned memory continues adapting from your later edits.',
      html`${textField(form, {
        label: 'Good email example',
        name: 'goodEmailExample',
        rows: 4,
        longest: 1500,
        placeholder: 'Paste an email whose structure, tone, and level of detail feel right.',
      })}
      ${textField(form, {
        label: 'Bad email example',
        name: 'badEmailExample',
        rows: 4,
        longest: 1500,
        placeholder: 'Paste an email style to avoid—too salesy, too long, generic, or off-brand.',
      })}`,
    )}
  </div>`;
}

/**
 * The title is not limited to a string, because the writing examples pass a template with a badge
 * in it, and lit-html renders both. The content is placed as it is, so the caller decides which
 * fields stand side by side in a `pair`.
 */
function section(title: unknown, text: string, content: unknown) {
  return html`<section>
    <header><h3>${title}</h3><p class="dim">${text}</p></header>
    ${content}
  </section>`;
}

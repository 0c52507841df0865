// Settings for who an agent speaks as, for every kind of agent.

import { ask } from './question.ts';
import { notInRunConfig, persona, type SettingFacts, text } from './setting.ts';

/** Ends the name of a copied agent until the user gives it another one. */
export const COPY_MARK = ' (copy)';

/**
 * Settings for who is speaking, with the agent's own account on the site. Runs get name and bio separately.
 */
export const identity = <Accounts extends object>(accounts: Accounts) => ({
  personaName: notInRunConfig(
    ask(text(), {
      step: 'persona',
      id: 'ob-name',
      label: 'Agent Name',
      remark: '- also shown on your dashboard',
      placeholder: 'e.g. Maya Lindqvist, or Northwind',
      hint: 'The person or brand posting - used in every AI-generated post and reply.',
    }),
  ),
  ...accounts,
  personaBio: notInRunConfig(
    ask(text(), {
      step: 'persona',
      id: 'ob-bio',
      label: 'Describe your brand and what it stands for',
      look: 'area',
      rows: 5,
      placeholder:
        'Who is this? Background, expertise, personality, what they stand for. E.g. Northwind helps freelancers get paid on time. Founded by a designer who waited for most of her invoices. Plain words, dry humour, no hype.',
      hint: "Write naturally - we'll turn this into your agent's voice. More detail = better results. Aim for at least 3–4 sentences.",
    }),
  ),
  generatedPersona: notInRunConfig(text()),
  productDesc: persona(
    ask(text(), {
      step: 'persona',
      id: 'ob-product',
      label: "What's your product or project?",
      remark: '(optional)',
      placeholder: 'e.g. Acme AI - a tool that helps sales teams research prospects faster',
      hint: "Only mention this when it's genuinely relevant - never spam.",
    }),
  ),
});

/** The user's own account on the agent's site. `clean` accepts it in any spelling. */
export const account = (
  clean: (typed: string) => string,
  id: string,
  label: string,
  remark: string,
  placeholder: string,
  hint: string,
): SettingFacts<string> =>
  ask(text('', { clean }), { step: 'persona', id, label, remark, placeholder, hint, wants: `your ${label}` });

// The channels and agents for the filters, and the columns for exports. They are only loaded once; a new
// agent appears after the page was loaded again.

import { html } from 'lit-html';
import type { ExportOptions } from '../../../shared/shared.ts';
import { channelLabel } from './labels.ts';

export let options: ExportOptions | undefined;

/** False when they could not be loaded. */
export async function readOptions(): Promise<boolean> {
  options ??= await tarvo.getAnalyticsExportOptions().catch(() => undefined);
  return options !== undefined;
}

/** Empty values mean all. */
export interface Filter {
  channel: string;
  agentId: string;
}

export function channelChoices(chosen: string) {
  return choices(
    'All channels',
    chosen,
    options?.channels.map((channel) => [channel, channelLabel(channel)]),
  );
}

export function agentChoices(chosen: string) {
  return choices(
    'All agents',
    chosen,
    options?.agents.map(({ agent_id, name }) => [agent_id, name || 'Agent']),
  );
}

function choices(all: string, chosen: string, entries: [value: string, label: string][] = []) {
  return [['', all], ...entries].map(
    ([value, label]) => html`<option value=${value} .selected=${value === chosen}>${label}</option>`,
  );
}

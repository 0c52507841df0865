// Connects a coding assistant on this computer, so that it can work with agents and queues.

import { html, nothing } from 'lit-html';
import { live } from 'lit-html/directives/live.js';
import { icon, type Overlay, openModal, openOutside } from '../../kit/kit.ts';
import { CAPABILITIES, EXAMPLES, NOTE, STEPS } from './texts.ts';
import './assistants.css';

const MCP_DOCS_URL = 'https://tarvo.ai/resources/mcp';
/** The server's port is only known shortly after the request to switch it on was answered. */
const SETTLED_MS = 150;
const COPIED_MS = 1500;

/**
 * Only the successful form of the answer, so code that holds a Status can read the commands and
 * the port without checking `ok` again.
 */
type Status = Extract<Awaited<ReturnType<typeof tarvo.getMcpConnectInfo>>, { ok: true }>;
type Assistant = keyof Status['commands'];

/**
 * Being a Record over the command keys, this fails to compile when a command has no name here. Its
 * order is also the order of the commands in the modal.
 */
const NAMES: Record<Assistant, string> = { claude: 'Claude Code', codex: 'Codex' };

/** The last status that the application has sent. Updated even while the modal is closed. */
let status: Status | undefined;
/**
 * The assistant whose button currently reads "Copied"; there is one at most.
 */
let copied: Assistant | undefined;
let copiedUntil: ReturnType<typeof setTimeout> | undefined;
let modal: Overlay | undefined;

export function openMcpModal(): void {
  // Opens at once with the last known status, or as "Off" if there is none yet, and is drawn again
  // when refresh has an answer.
  modal = openModal({ id: 'mcp-modal', title: 'Connect Claude / Codex', body: content });
  void refresh();
}

async function refresh(): Promise<void> {
  const answer = await tarvo.getMcpConnectInfo().catch(() => undefined);
  // A failed request keeps the previous status instead of clearing it, so the modal goes on
  // showing what was last known.
  if (!answer?.ok) return;
  status = answer;
  modal?.draw();
}

async function change(event: Event): Promise<void> {
  const enabled = (event.target as HTMLInputElement).checked;
  // A failure is swallowed here on purpose of the next step: refresh asks for the real state
  // either way, and the switch then follows that answer rather than the click.
  await tarvo.setMcpEnabled(enabled).catch(() => {});
  setTimeout(refresh, SETTLED_MS);
  tarvo.trackEvent({ event: 'mcp_toggled', properties: { enabled } });
}

async function copy(assistant: Assistant, command: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(command);
  } catch {
    return; // the user can select and copy it by hand
  }
  copied = assistant;
  modal?.draw();
  // Without this, copying the second command 1000 ms after the first would let the first timer
  // remove the new "Copied" after only 500 ms.
  clearTimeout(copiedUntil);
  copiedUntil = setTimeout(() => {
    copied = undefined;
    modal?.draw();
  }, COPIED_MS);
}

function openReference(): void {
  openOutside(MCP_DOCS_URL);
  tarvo.trackEvent({ event: 'mcp_docs_opened' });
}

/**
 * Enabled and listening are separate states: after switching on, the text stays at "Starting…"
 * until a status arrives that says the server listens.
 */
function stateText(): string {
  if (!status?.enabled) return 'Off';
  return status.listening ? `Listening on 127.0.0.1:${status.port}` : 'Starting…';
}

/**
 * `live` compares with the checkbox itself, not with the last drawn value. After a click that did
 * not take effect, `enabled` is still the same, and a plain binding would leave the switch where
 * the user put it.
 */
const content = () => html`<div class="assistants">
  <p class="dim">Connect Claude Code or Codex to manage your agents, drafts, schedules and outreach from your terminal, in plain English.</p>
  <div class="well">
    <label class="toggle"><input type="checkbox" role="switch" .checked=${live(status?.enabled === true)} @change=${change} />Enable local connection</label>
    <p class="dim" id="mcp-state" role="status">${stateText()}</p>
  </div>
  ${status?.enabled ? connecting(status) : nothing}
  <h3>Example workflow</h3>
  <ol>${STEPS.map((step) => html`<li>${step}</li>`)}</ol>
  <p class="dim">Ten drafts, one conversation.</p>
  <h3>What else you can manage:</h3>
  <dl>${CAPABILITIES.map(([name, what]) => html`<dt>${name}</dt><dd>${what}</dd>`)}</dl>
  <button class="link" @click=${openReference}>View the full tool reference ${icon('external')}</button>
</div>`;

/**
 * Drawn only while the connection is enabled, so `commands` comes from a status that is present.
 */
const connecting = ({ commands }: Status) => html`<section class="connecting">
  <p>Install <code>tarvo-connector</code>, which does not come with Tarvo AI. Then run one of these once, in any terminal:</p>
  ${(Object.keys(NAMES) as Assistant[]).map(
    (assistant) => html`<div class="command">
      <code>${commands[assistant]}</code>
      <button class="button small" aria-label="Copy the command for ${NAMES[assistant]}" @click=${() => copy(assistant, commands[assistant])}>${copied === assistant ? 'Copied' : 'Copy'}</button>
    </div>`,
  )}
  <p>Then just ask: ${EXAMPLES.map((example, index) => html`${index > 0 ? ' or ' : ''}<q>${example}</q>`)}.</p>
  <p class="dim">${NOTE}</p>
</section>`;

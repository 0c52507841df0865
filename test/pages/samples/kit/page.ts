// Everything that the kit offers, on one page, for testing it and for looking at it.

import { html } from 'lit-html';
import * as kit from '../../../../src/pages/kit/kit.ts';
import './sample.css';

/**
 * Shows the kit's controls, notices and dialogs on one page and leaves handles on window for a
 * test. Plain samples are templates handed to startPage. The parts built with region read the
 * shared state object when they are drawn, so a handler changes state first and then calls draw on
 * its region. The row of buttons near the end opens dialogs and toasts through openers, most of
 * them by way of openForm.
 */
const { icon, region } = kit;
/**
 * Handlers change the fields of this one object and never replace it, because the regions and
 * window.state all hold the same reference. Setting a field draws nothing by itself: the region
 * that shows it has to be drawn afterwards.
 */
const state = {
  tab: 'all',
  segment: 'auto',
  drawn: [] as string[],
  note: '',
  runs: 0,
  left: ['a', 'b', 'c'],
  count: 3,
};
/**
 * The names are separated by exactly one space, since a second one would yield an empty name. The
 * cast switches off the check against kit.IconName, so a misspelt name still compiles.
 */
const ICONS =
  'plus close check chev right left more users cal globe send chart terminal cpu brain plug gift heart folder file zap hand sparkle sliders swap pencil eye hidden copy trash out inbox search refresh external widen info warn star'.split(
    ' ',
  ) as kit.IconName[];
const PLATFORMS = [
  'twitter-reply',
  'linkedin-post',
  'instagram',
  'facebook',
  'threads-post',
  'reddit-reply',
  'email-outreach',
];

/**
 * The empty look gives a button without a modifier class, to compare the others with. The busy
 * sample carries both disabled and aria-busy, which sets it apart from the one that is merely
 * disabled.
 */
const buttons = ['', 'primary', 'danger', 'quiet'].map(
  (look) => html`<p>
    <button class="button ${look}">Find posts</button>
    <button class="button ${look}" disabled>Disabled</button>
    <button class="button ${look}" disabled aria-busy="true">Saving…</button>
    <button class="button small ${look}">Small</button>
    <button class="button ${look}">${icon('sparkle')} With icon</button>
    <button class="icon-button ${look}" aria-label="Copy" data-tip="Copy">${icon('copy')}</button>
  </p>`,
);

/**
 * Both rows of tabs are in one region, so a choice in either draws the two together. The selected
 * key comes from state, which is why select stores the key before it draws. The handlers may name
 * choices inside its own definition, because they run on a click, when the constant has long been
 * set.
 */
const choices = region(
  () => html`
  ${kit.tabs({
    label: 'Agents',
    look: 'segments',
    selected: state.segment,
    select: (key) => {
      state.segment = key;
      choices.draw();
    },
    tabs: [
      { key: 'all', label: 'All', count: 4 },
      { key: 'auto', label: 'Auto', count: 2 },
      { key: 'human', label: 'Human in loop', count: 2 },
    ],
  })}
  ${kit.tabs({
    label: 'Lists',
    selected: state.tab,
    select: (key) => {
      state.tab = key;
      choices.draw();
    },
    tabs: [
      { key: 'all', label: 'Overview' },
      { key: 'new', label: 'Prospects', count: 12 },
      { key: 'old', label: 'Settings' },
    ],
  })}
`,
);

/** Records each drawing, so that a test can see which parts were drawn. */
const row = region((id: string) => {
  // Drawing has this side effect on purpose. The log only grows, so a test that wants to know what
  // a single change caused has to empty it or note its length first.
  state.drawn.push(id);
  // No handler on this page sets the note. It is changed through window.state and appears once the
  // row is drawn again.
  return html`<li>${id} ${state.note}</li>`;
});
const list = region(() => {
  // Logged before the rows are created, so "list" comes ahead of the ids of rows that are drawn
  // along with it.
  state.drawn.push('list');
  return html`<ul id="rows">${['a', 'b'].map((id) => row(id))}</ul>`;
});

/** When an entry is removed, the next one takes its place, and "Start" becomes "Stop". */
const changing = region(() => {
  // Merges the changes into the shared object and then draws this region only. The other way
  // round, the page would show the values from before the click.
  const change = (changes: Partial<typeof state>) => {
    Object.assign(state, changes);
    changing.draw();
  };
  // The entries have no keys, so lit-html matches them by position. After "a" is removed from a,
  // b, c, the first button stays in the page and is now labelled "Remove b", the second "Remove
  // c", and the third item goes. The button that was clicked therefore survives, with a new
  // meaning. In the same way, "Start" and "Stop" are one element whose text depends on whether
  // runs is 0.
  return html`<ul id="left">${state.left.map(
    (one) =>
      html`<li><button class="button small" aria-label="Remove ${one}" @click=${() => change({ left: state.left.filter((other) => other !== one) })}>Remove</button></li>`,
  )}</ul>
  ${kit.stepper({ id: 'count', label: 'Drafts', value: state.count, range: [1, 9], change: (count) => change({ count }) })}
  <button class="button" id="start-stop" @click=${() => change({ runs: state.runs ? 0 : 1 })}>${state.runs ? 'Stop' : 'Start'}</button>`;
});

/**
 * The options are spread last, so a caller can add flags such as guarded and can also replace the
 * id, title, body or actions given here.
 */
function openForm(options: Partial<kit.ModalOptions>) {
  const modal = kit.openModal({
    id: 'form-modal',
    title: 'Default AI Settings',
    // The body holds a button that opens a second dialog while this one is still open, to show how
    // they stack. That body returns a plain string, this one a template.
    body: () => html`
      <label class="field"><span>Name</span><input class="input" id="form-name" placeholder="Maya for Northwind" /><small>Shown on its card.</small></label>
      <p><button class="button" id="open-second" @click=${() => kit.openModal({ id: 'second-modal', title: 'Second', body: () => 'On top.' })}>Open another</button></p>`,
    // The handlers read modal only when clicked, after openModal has returned and the constant is
    // set. Reading it directly while the template is built could fail. Cancel asks to close, while
    // Save closes without asking and stores nothing.
    actions: () =>
      html`<button class="button" @click=${() => modal.askToClose()}>Cancel</button><button class="button primary" id="form-save" @click=${() => modal.close()}>Save</button>`,
    ...options,
  });
}

/**
 * Each name becomes the text of a button and its id, as in "open-plain", so names must be unique
 * and fit for an id. The confirm entry waits for the answer and writes it to the document title as
 * text, where it can be read from outside the page.
 */
const openers: [string, () => unknown][] = [
  ['plain', () => openForm({})],
  ['guarded', () => openForm({ guarded: true })],
  ['sticky', () => openForm({ sticky: true })],
  ['choose', () => openForm({ mustChoose: true })],
  [
    'confirm',
    async () =>
      (document.title = String(
        await kit.confirmDialog('Remove Studio comments?', { yes: 'Remove', danger: true }),
      )),
  ],
  ['alert', () => kit.alertDialog('Could not update automation')],
  ['toast', () => kit.showSimpleToast('Agents are mid-run: the update will install as soon as they finish.')],
];

// The template is built as soon as this statement runs, so the regions, lists and openers it uses
// must be defined above it. Samples that need a callback but have nothing to do get an empty one.
// "Delete" in the menu leaves its trace in the document title. The work button counts a run and
// returns the result of tarvo.openDataDir to the kit; tarvo is a global that has to exist by the
// time of the click.
kit.startPage(html`<main class="sample">
  <h1>Agents</h1>
  <p class="dim">4 agents · 2 scheduled</p>
  <section class="card">${buttons}</section>
  <section class="card">${choices()}</section>
  <section class="card fields">
    <label class="field"><span>Name</span><input class="input" placeholder="Maya" /><small>Shown on its card.</small></label>
    <label class="field"><span>Address</span><input class="input" value="northwind" aria-invalid="true" /><small class="error">This is not a web address.</small></label>
    <label class="field"><span>Model</span><select class="select"><option>gpt-5-mini</option><option>Another</option></select></label>
    <label class="field"><span>Off</span><input class="input" value="Cannot be changed" disabled /></label>
    <label class="field"><span>Text</span><textarea class="input" placeholder="What's on your mind?"></textarea></label>
    <p><label class="toggle"><input type="checkbox" role="switch" checked /> On</label>
    <label class="toggle"><input type="checkbox" role="switch" /> Off</label>
    <label class="toggle"><input type="checkbox" role="switch" disabled /> Disabled</label>
    <label class="check"><input type="checkbox" checked /> Checked</label>
    <label class="check"><input type="checkbox" /> Not</label>
    <label class="check"><input type="radio" class="radio" name="one" checked /> This</label>
    <label class="check"><input type="radio" class="radio" name="one" /> That</label></p>
    ${kit.keyField({ label: 'Key', placeholder: 'sk-…', key: 'sk-1234567890abcdef', isStored: true, change() {} })}
  </section>
  <section class="card">
    <p><span class="badge">Beta</span> <span class="badge good">New</span> <span class="badge waiting">Draft</span> <span class="badge bad">Needs you</span> <span class="badge accent">Research</span> <span class="badge number">2</span>
    <i class="dot"></i> <i class="dot good"></i> <i class="dot good live"></i> <i class="dot waiting"></i> <i class="dot bad"></i></p>
    <div class="banner waiting"><span>Paused: could not read any posts in 6 runs.</span><button class="button small">Resume</button></div>
    <div class="banner bad"><span>Reddit removed the post in r/SaaS.</span></div>
    <div class="banner good"><span>Maya is running</span><button class="link">Watch</button></div>
    <progress class="progress" max="5" value="3"></progress>
  </section>
  <section class="card"><p class="icons">${ICONS.map((name) => html`<span data-tip=${name}>${icon(name)}</span>`)}</p>
    <p class="icons">${PLATFORMS.map((key) => kit.platformTile(key, html`<i class="dot good"></i>`))}${kit.logo(kit.META)}</p></section>
  <section class="card notices">
    ${kit.emptyState({ icon: 'users', title: 'No agents yet', text: 'Create your first agent to start posting on autopilot.', action: html`<button class="button primary">Create agent</button>` })}
    ${kit.loadingState()}
    ${kit.failedState('The agents could not be read.', () => {})}
  </section>
  <section class="card"><p>
    ${openers.map(([name, open]) => html`<button class="button" id="open-${name}" @click=${open}>${name}</button>`)}
    ${kit.menuButton('sample', {
      content: icon('more'),
      label: 'More actions',
      id: 'open-menu',
      items: () => [
        { label: 'Edit with AI', icon: 'sparkle', run: () => openForm({}) },
        { label: 'Duplicate', icon: 'copy', disabled: true, run: () => {} },
        'line',
        { label: 'Delete', icon: 'trash', danger: true, run: () => (document.title = 'deleted') },
      ],
    })}
    ${kit.workButton({
      label: 'Work',
      waiting: 'Working…',
      run: () => {
        state.runs += 1;
        return tarvo.openDataDir();
      },
    })}
  </p>${list()}${changing()}</section>
</main>`);

// Names in a module are not global, so they are put on window by hand. State is the same object
// that the regions read: after changing it, call draw on row or list to see the effect.
Object.assign(window, { kit, state, row, list });

// The tabs of the main page. Each is a file of its own; `page.ts` lists them.

import { html, noChange, nothing, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { type IconName, icon, region } from '../kit/kit.ts';
import { syncBrowserBounds, syncBrowserBoundsSettled } from './browser-view.ts';
import { state, type TabKey } from './state.ts';

export interface MainTab {
  key: TabKey;
  label: string;
  icon: IconName;
  /** Drawn whenever the tab is shown; a hidden tab keeps its elements. */
  content(): unknown;
  /** Called when the user chooses the tab in the sidebar; without it, the tab is shown. */
  choose?(): void;
  /** Shown at the right end of the tab's entry in the sidebar. */
  mark?(): unknown;
  /** Called whenever the tab was shown. */
  shown?(): void;
  /** The tab has no entry in the sidebar. */
  unlisted?: boolean;
}

let all: MainTab[] = [];

export function setTabs(tabs: MainTab[]): void {
  all = tabs;
}

export const tabNavigation = region(
  () => html`<nav aria-label="Main">
    ${all
      .filter((tab) => !tab.unlisted)
      .map(
        (tab) => html`<button
          class="nav-item"
          aria-current=${tab.key === state.tab ? 'page' : nothing}
          @click=${() => (tab.choose ? tab.choose() : activateTab(tab.key))}
        >${icon(tab.icon)}<span>${tab.label}</span>${tab.mark?.() ?? nothing}</button>`,
      )}
  </nav>`,
);

export const tabSections = region(() =>
  repeat(
    all,
    ({ key }) => key,
    ({ key, label, content }) =>
      html`<section id="tab-${key}" class="tab" aria-label=${label} ?hidden=${key !== state.tab}>
        ${key === state.tab ? content() : noChange}
      </section>`,
  ),
);

export function activateTab(key: TabKey): void {
  state.tab = key;
  tabNavigation.draw();
  tabSections.draw();
  all.find((tab) => tab.key === key)?.shown?.();
  if (key === 'browser') {
    syncBrowserBoundsSettled();
  } else {
    syncBrowserBounds(false);
    // A user who leaves the tab is done with the browser, so agents that wait for it may run.
    tarvo.releaseUserBrowser();
  }
}

/** The header that every tab begins with. */
export function tabHeader(
  title: string,
  text: unknown = nothing,
  actions: unknown = nothing,
): TemplateResult {
  return html`<header class="tab-header">
    <div><h1>${title}</h1><p class="dim">${text}</p></div>
    ${actions}
  </header>`;
}

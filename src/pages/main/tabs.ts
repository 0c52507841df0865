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
  /** Drawn on every showing; a tab that is not shown keeps its elements. */
  content(): unknown;
  /** Instead of only showing it, when it is chosen in the sidebar. */
  choose?(): void;
  /** At the right end of its entry in the sidebar. */
  mark?(): unknown;
  /** After every showing. */
  shown?(): void;
  /** No entry in the sidebar. */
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
    // Who leaves the tab is done with the page there, so agents that wait for the browser may run.
    tarvo.releaseUserBrowser();
  }
}

/** What every tab begins with. */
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

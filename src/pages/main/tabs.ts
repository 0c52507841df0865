// The tabs of the main page. Each one has its own file; `page.ts` lists them.

import { html, noChange, nothing, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { type IconName, icon, region } from '../kit/kit.ts';
import { syncBrowserBounds, syncBrowserBoundsSettled } from './browser-view.ts';
import { state, type TabKey } from './state.ts';

export interface MainTab {
  key: TabKey;
  label: string;
  icon: IconName;
  /** Drawn whenever the tab is shown. A hidden tab keeps its elements. */
  content(): unknown;
  /** Called when the user clicks the tab in the sidebar. Default: shows the tab. */
  choose?(): void;
  /** Shown to the right of the tab's name in the sidebar. */
  mark?(): unknown;
  /** Called after the tab was shown. */
  shown?(): void;
  /** The tab is not listed in the sidebar. */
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
    // The user has left the tab and no longer needs the browser, so waiting agents may run.
    tarvo.releaseUserBrowser();
  }
}

/** The header at the top of every tab. */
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

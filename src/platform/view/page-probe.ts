// Asks a visible page for what its pictures do not contain: the shape of the mouse pointer, and drop-down
// lists, which the browser draws outside the page. Runs in an isolated world, so that the page does not
// notice.

import type { CDPSession } from 'puppeteer-core';
import type { OpenList } from './surface-parts.ts';

const WORLD = 'tarvoProbe';

export interface PageProbe {
  cursorAt(x: number, y: number): Promise<string | undefined>;
  /** The drop-down list at a position, if there is one. */
  listAt(x: number, y: number): Promise<OpenList | null>;
  /** Whether there is a field with a calendar, a colour picker or suggestions. */
  hasPickerAt(x: number, y: number): Promise<boolean>;
  /** Selects an option in the list that was found last. */
  choose(index: number): Promise<void>;
}

export function createPageProbe(client: CDPSession, frameId: string): PageProbe {
  const run = async (call: string): Promise<unknown> => {
    // Each call returns the same isolated world, or a new one after the page has changed.
    const { executionContextId } = await client.send('Page.createIsolatedWorld', {
      frameId,
      worldName: WORLD,
    });
    const expression = `(globalThis.probe ??= (${probe})()).${call}`;
    const { result, exceptionDetails } = await client.send('Runtime.evaluate', {
      contextId: executionContextId,
      expression,
      returnByValue: true,
    });
    return exceptionDetails ? null : result.value;
  };
  return {
    cursorAt: async (x, y) => (await run(`cursorAt(${x}, ${y})`)) as string | undefined,
    listAt: async (x, y) => (await run(`listAt(${x}, ${y})`)) as OpenList | null,
    hasPickerAt: async (x, y) => (await run(`hasPickerAt(${x}, ${y})`)) === true,
    choose: async (index) => {
      await run(`choose(${index})`);
    },
  };
}

/** This function is sent as text, so it cannot use anything from outside. */
function probe() {
  let chosen: HTMLSelectElement | null = null;
  const elementAt = (x: number, y: number) => {
    let found = document.elementFromPoint(x, y);
    for (;;) {
      const inner = found?.shadowRoot?.elementFromPoint(x, y);
      if (!inner || inner === found) return found;
      found = inner;
    }
  };
  return {
    cursorAt(x: number, y: number): string {
      const element = elementAt(x, y);
      // The cursor can be a list of pictures followed by a name. Only the name is used, since our window
      // would otherwise load pictures from any address.
      const cursor = (element && getComputedStyle(element).cursor.match(/[\w-]+$/)?.[0]) ?? 'default';
      if (cursor !== 'auto') return cursor;
      return element instanceof HTMLElement && element.isContentEditable ? 'text' : 'default';
    },
    listAt(x: number, y: number): OpenList | null {
      chosen = elementAt(x, y)?.closest('select') ?? null;
      if (!chosen || chosen.disabled || chosen.multiple || chosen.size > 1) return null;
      const { left, top, width, height } = chosen.getBoundingClientRect();
      const options = [...chosen.options].map((option) => {
        const group = option.closest('optgroup');
        const disabled = option.disabled || (group?.disabled ?? false);
        return { text: option.label, disabled, group: group?.label };
      });
      return { x: left, y: top, width, height, options, selected: chosen.selectedIndex };
    },
    hasPickerAt(x: number, y: number): boolean {
      const element = elementAt(x, y);
      if (!(element instanceof HTMLInputElement) || element.disabled || element.readOnly) return false;
      return element.list !== null || /^(date|datetime-local|month|week|time|color)$/.test(element.type);
    },
    choose(index: number): void {
      if (!chosen || chosen.selectedIndex === index) return;
      chosen.selectedIndex = index;
      // Sends a single event, as the browser does. With arrow keys, the page would get an event for each
      // option in between.
      chosen.dispatchEvent(new Event('input', { bubbles: true, composed: true }));
      chosen.dispatchEvent(new Event('change', { bubbles: true }));
    },
  };
}

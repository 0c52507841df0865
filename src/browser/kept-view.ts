// A view that is always available: opened when it is first needed, found again after a lost connection,
// replaced after its page crashed.

import type { BackgroundBrowser, View, ViewOptions } from '../platform/platform.ts';
import { isAlive } from './painting.ts';

export interface KeptView {
  /** Waits if the view is being opened or replaced. */
  get(): Promise<View>;
  /** Like `get`, for callers about to load a page: replaces a view whose scripts no longer answer. */
  getAlive(): Promise<View>;
  /** The view, or null while it is not open. */
  current(): View | null;
  /** Closes the view and opens another; does nothing while one is being opened. */
  replace(): Promise<void>;
}

export interface KeptViewOptions {
  /** Called each time the view is opened. */
  view(): Omit<ViewOptions, 'lasting' | 'onLost'>;
  onOpened(view: View): Promise<void>;
  /** The tab was closed by somebody else; `url` is the address that it showed. */
  onLost(url: string): void;
}

export function keepView(browser: BackgroundBrowser, options: KeptViewOptions): KeptView {
  let view: View | null = null;
  let opening: Promise<View> | null = null;

  const viewOptions = (): ViewOptions => ({
    ...options.view(),
    lasting: true,
    onLost: () => options.onLost(view?.page.url() ?? ''),
  });

  const once = (open: () => Promise<View>) => {
    opening = open().finally(() => {
      opening = null;
    });
    return opening;
  };
  const openAnew = async (last: View | null) => {
    if (last) await browser.closeView(last);
    view = await browser.openView(viewOptions());
    await options.onOpened(view);
    return view;
  };
  const findOrOpen = async () => {
    if (!view || view.isCrashed()) return openAnew(view);
    const found = await browser.findView(view.targetId, viewOptions());
    if (!found) return openAnew(view);
    view = found;
    await options.onOpened(view);
    return view;
  };

  const kept: KeptView = {
    get() {
      if (opening) return opening;
      return view?.isOpen() && !view.isCrashed() ? Promise.resolve(view) : once(findOrOpen);
    },
    async getAlive() {
      const found = await kept.get();
      // Another caller may have replaced it in the meantime.
      if (!(await isAlive(found)) && found === view) await kept.replace();
      return kept.get();
    },
    current: () => (view?.isOpen() ? view : null),
    async replace() {
      if (!opening) await once(() => openAnew(view));
    },
  };
  return kept;
}

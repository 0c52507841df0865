// Shows the browser in the window, in the area that the window's page reserves for it: either the agents'
// page, or the page of a link that the user opened.

import {
  type AppWindow,
  createViewScreen,
  findDisplay,
  type Missing,
  PARKED_SIZE,
  type View,
  type ViewScreen,
} from '../platform/platform.ts';
import type { BrowserBounds } from '../shared/shared.ts';
import type { KeptView } from './kept-view.ts';

export type Shown = 'agent' | 'user';

export interface DisplayOptions {
  window(): AppWindow | null | undefined;
  views: Record<Shown, KeptView>;
  openOwnWindow(view: View): Promise<void>;
  closeOwnWindow(): Promise<void>;
  isLoginPage(url: string): boolean;
  /** The address of what is displayed now. */
  onAddress(url: string): void;
  /** The user is typing into the displayed page. */
  onWriting(which: Shown): void;
  /**
   * The user needs something from the page that only the browser's own window can show, such as a file
   * dialog.
   */
  onMissing(which: Shown, what: Missing): void;
  /** The displayed page has changed, but no new picture of it arrives. */
  onFreeze(which: Shown): void;
}

export interface Display {
  /** Selects the view to display. It appears as soon as the window's page has room for it. */
  display(which: Shown): void;
  setBounds(bounds: BrowserBounds | null): Promise<void>;
  /** Moves a view to its place: into the window, or to a hidden layout of normal size. */
  place(view: View): Promise<void>;
  /** A view has loaded another address, or was replaced by another view. */
  navigated(which: Shown, url: string): void;
  /** Whether this view is the displayed one, and the window has room for it now. */
  isOnScreen(which: Shown): boolean;
  /**
   * Hides the view while a task waits for its turn. Otherwise the user would think that the work of another
   * task belongs to it.
   */
  holdBack(on: boolean): void;
  /** A sentence below the view while it is shown. */
  setHint(which: Shown, hint: string): void;
  /** While an agent works on its page, the user can only scroll there, and log in where a site asks for it. */
  setBusy(busy: boolean): void;
  /** The user is about to type on the agents' page, so it gets the keyboard focus as soon as it is shown. */
  expectKeys(on: boolean): void;
  screen(): Promise<ViewScreen | null>;
}

const BUSY = 'An agent works here now: you can only scroll.';

export function createDisplay({ window, views, onAddress, ...options }: DisplayOptions): Display {
  const screens = new WeakMap<AppWindow, Promise<ViewScreen>>();
  /** The address that each view shows; empty until it has loaded a page. */
  const addresses: Partial<Record<Shown, string>> = {};
  let displayed: Shown = 'agent';
  let bounds: BrowserBounds | null = null;
  /** The area in which a view's last picture is shown instead of the view itself. */
  let resting: BrowserBounds | null = null;
  let isHidden = false;
  const hints: Record<Shown, string> = { agent: '', user: '' };
  let busy = false;
  let awaitsKeys = false;

  const screen = async () => {
    const open = window();
    if (!open?.isOpen()) return null;
    let made = screens.get(open);
    if (!made) {
      const canOpen = !findDisplay().headless;
      made = createViewScreen(open, {
        ownWindow: canOpen ? { open: options.openOwnWindow, close: options.closeOwnWindow } : undefined,
        onWriting: () => options.onWriting(displayed),
        onMissing: (what) => options.onMissing(displayed, what),
        onFreeze: () => options.onFreeze(displayed),
      });
      // A page that is being replaced may have asked for the view at the last moment, which would then cover
      // the next page.
      open.onPageLeft(() => self.setBounds(null).catch(() => {})); // the window has gone
      screens.set(open, made);
      made.catch(() => screens.delete(open));
    }
    const ready = await made;
    ready.setHint(hints[displayed]);
    const isWorkedOn = busy && displayed === 'agent' && !options.isLoginPage(addresses.agent ?? '');
    ready.setBusy(isWorkedOn ? BUSY : '');
    return ready;
  };

  const placeAgain = () => {
    self.setBounds(resting ?? bounds).catch(() => {}); // the window has gone
  };

  const self: Display = {
    display(which) {
      if (which === displayed) return;
      displayed = which;
      onAddress(addresses[which] ?? '');
      placeAgain();
    },
    async setBounds(next) {
      [bounds, resting] = next?.rests ? [null, next] : [next, null];
      if (!bounds || isHidden) {
        const ready = await screen();
        if (resting) await ready?.rest(resting);
        else if (!bounds || isHidden) await ready?.hide();
        return;
      }
      // A crashed view is shown too: it says itself that it crashed. The browser may have to start first; if
      // it cannot, it reports that itself.
      const view = views[displayed].current() ?? (await views[displayed].get().catch(() => null));
      if (view) await self.place(view);
    },
    async place(view) {
      const ready = await screen();
      const area = !isHidden && views[displayed].current() === view ? bounds : null;
      // Before its first page, a view is empty and would hide the text that the window's page shows instead.
      if (area && !addresses[displayed]) await ready?.hide();
      else if (area && (await ready?.show(view, area))) {
        if (displayed === 'agent' && awaitsKeys) {
          awaitsKeys = false;
          ready?.focus();
        }
        return;
      }
      await view.layOut(PARKED_SIZE);
    },
    navigated(which, url) {
      const wasEmpty = !addresses[which];
      const address = isEmpty(url) ? '' : url;
      addresses[which] = address;
      if (which !== displayed) return;
      screen().catch(() => {}); // the window has gone
      onAddress(address);
      if (wasEmpty !== !address) placeAgain();
    },
    isOnScreen: (which) => which === displayed && bounds !== null && !isHidden,
    holdBack(on) {
      isHidden = on;
      // The picture that stays visible after the task must not show the work of another task.
      if (on) {
        screen()
          .then((ready) => ready?.forgetPicture())
          .catch(() => {}); // the window has gone
      }
      placeAgain();
    },
    setHint(which, hint) {
      hints[which] = hint;
      screen().catch(() => {});
    },
    setBusy(next) {
      if (busy === next) return;
      busy = next;
      screen().catch(() => {}); // the window has gone
    },
    expectKeys(on) {
      awaitsKeys = on;
      if (on) placeAgain();
    },
    screen,
  };
  return self;
}

/** Whether a view has not loaded any page yet. */
const isEmpty = (url: string) => url === 'about:blank' || url.startsWith('data:,');

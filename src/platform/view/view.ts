// Shows a view of the background browser in the application's window as if it were part of the page: pictures
// are sent in one direction, mouse and keyboard input in the other.

import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { CDPSession, Dialog, Protocol } from 'puppeteer-core';
import { logFailure, messageOf } from '../../shared/shared.ts';
import { PARKED_SIZE, type View } from '../browser/browser.ts';
import type { AppWindow } from '../window/window.ts';
import { type FreezeWatch, watchForFreeze } from './freeze.ts';
import { canGoBack, go, stepOf } from './history.ts';
import { type InputMessage, isWriting, sendInput } from './input.ts';
import { createPace } from './pace.ts';
import { createPageProbe, type PageProbe } from './page-probe.ts';
import { type MeasuredArea, place } from './placement.ts';
import { type PageMeasures, type Surface, surfaceScript } from './surface.ts';
import type { SurfaceMessage } from './surface-parts.ts';

export type { MeasuredArea } from './placement.ts';

/** Tests of the whole application do not look at the pictures, which take a quarter of its processor time. */
const isUnseen = process.env.TARVO_TEST_PICTURES === '0';
const WORLD = 'tarvoView';
const CURSOR_MS = 100;
const HISTORY_MS = 250;
/**
 * While an agent captures a part of the page, the browser sends pictures of that part. They are shown only if
 * no picture of the whole page arrives within this time.
 */
const PART_MS = 2_000;
/** The browser's error messages for a page or view that was closed. */
const GONE =
  /closed|detached|destroyed|not attached|navigated|cannot find context|contextid not found|no (target|session|dialog)/i;

/** Logs an error, unless the page or the view was just closed. */
function unlessGone(work: Promise<unknown> | undefined): Promise<unknown> | undefined {
  return work?.catch((error) => {
    if (!GONE.test(messageOf(error))) logFailure('view', error);
  });
}

const hasSize = (
  { deviceWidth, deviceHeight }: Protocol.Page.ScreencastFrameMetadata,
  { width, height }: Shown['layout'],
) => Math.abs(deviceWidth - width) <= 1 && Math.abs(deviceHeight - height) <= 1;

type MouseMessage = Extract<InputMessage, { type: 'mouse' }>;

export interface ViewScreenOptions {
  /** Opens and closes the browser's own window; absent when there is no display for one. */
  ownWindow?: { open(view: View): Promise<void>; close(): Promise<void> };
  /** The user is typing into the page. */
  onWriting?(): void;
  /** The user needs something from the page that only the browser's own window can show. */
  onMissing?(what: Missing): void;
  /** The page has changed, but no new picture of it arrives. */
  onFreeze?(): void;
}

export type Missing = 'file' | 'picker' | 'menu';

export interface ViewScreen {
  /** Shows the view in the area; false when nothing of it is visible there. */
  show(view: View, measured: MeasuredArea): Promise<boolean>;
  /** Removes the view, and returns the focus to the page. */
  hide(): Promise<void>;
  /** Removes the view, but leaves its last picture in the area. */
  rest(measured: MeasuredArea): Promise<void>;
  /** After this, `rest` does not show the earlier picture any more. */
  forgetPicture(): void;
  /** A text next to the link to the browser's own window. */
  setHint(hint: string): void;
  /**
   * An agent is working on the page: the user can only scroll, and otherwise sees this message. An empty text
   * ends it.
   */
  setBusy(busy: string): void;
  /** Gives the visible view the focus, unless the user is typing somewhere else. */
  focus(): void;
  /** Shows a dialog of the visible page to the user; false when the page is not visible. */
  ask(view: View, dialog: Dialog): boolean;
}

interface Shown {
  view: View;
  measured: MeasuredArea;
  /** The session that transmits the pictures. They stop when it ends. */
  cast: CDPSession;
  probe: PageProbe;
  /** Converts the surface's pixels to those of the page. */
  factor: number;
  dialog?: Dialog;
  crashed: boolean;
  /** The size of the pictures, in pixels of the screen. */
  size: { width: number; height: number };
  /** The size of the page's layout, in its own pixels. */
  layout: { width: number; height: number };
  freeze: FreezeWatch;
}

export async function createViewScreen(
  window: AppWindow,
  { ownWindow, onWriting, onMissing, onFreeze }: ViewScreenOptions,
): Promise<ViewScreen> {
  const id = randomUUID().replaceAll('-', '');
  const [name, binding] = [`surface${id}`, `post${id}`];
  const client = await window.page.createCDPSession();
  const mainFrame = (await client.send('Page.getFrameTree')).frameTree.frame.id;
  let world: { id: number; uniqueId: string } | null = null;
  let shown: Shown | null = null;
  let away = false;
  let visible = true;
  let hint = '';
  let busy = '';
  let lastScale: number | undefined;
  let lookUp: (() => Promise<string | undefined>) | null = null;
  let following = false;
  const pace = createPace();

  /** Calls a function of the surface; null while the window has no page. */
  async function call<K extends keyof Surface>(
    method: K,
    ...args: Parameters<Surface[K]>
  ): Promise<Awaited<ReturnType<Surface[K]>> | null> {
    if (!world) return null;
    const expression = `${name}.${method}(${args.map((value) => JSON.stringify(value)).join()})`;
    const { result, exceptionDetails } = await client.send('Runtime.evaluate', {
      uniqueContextId: world.uniqueId,
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  async function startShowing(view: View, measured: MeasuredArea): Promise<Shown> {
    const cast = await view.page.createCDPSession();
    const probe = createPageProbe(cast, view.targetId);
    const freeze = watchForFreeze({
      onFreeze: () => isDrawn(next) && onFreeze?.(),
      askAgain: () => isDrawn(next) && startPictures(next),
    });
    const next: Shown = {
      view,
      measured,
      cast,
      factor: 1,
      probe,
      crashed: view.isCrashed(),
      size: { width: 0, height: 0 },
      layout: { width: 0, height: 0 },
      freeze,
    };
    const setCrashed = (crashed: boolean) => {
      next.crashed = crashed;
      if (shown === next) unlessGone(showAgain());
    };
    cast.on('Inspector.targetCrashed', () => setCrashed(true));
    cast.on('Inspector.targetReloadedAfterCrash', () => setCrashed(false));
    unlessGone(cast.send('Inspector.enable'));
    cast.on('Page.javascriptDialogClosed', () => {
      if (!next.dialog) return;
      next.dialog = undefined;
      unlessGone(call('ask', null));
    });
    const tellHistory = async () => {
      // The page reports a navigation before the browser has added it to the history.
      await pause(HISTORY_MS, undefined, { ref: false });
      const can = await canGoBack(cast);
      if (shown === next) await call('allowBack', can);
    };
    cast.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== view.targetId) return;
      freeze.expect();
      unlessGone(tellHistory());
    });
    cast.on('Page.navigatedWithinDocument', () => unlessGone(tellHistory()));
    cast.on('Page.fileChooserOpened', () => onMissing?.('file'));
    unlessGone(tellHistory());
    unlessGone(cast.send('Page.enable'));
    const drawPicture = async (data: string) => {
      waiting = undefined;
      if (shown === next) await unlessGone(call('draw', data));
    };
    let waiting: NodeJS.Timeout | undefined;
    cast.on('Page.screencastFrame', async ({ data, metadata, sessionId }) => {
      const isWhole = hasSize(metadata, next.layout);
      freeze.see(data, isWhole);
      if (!isWhole) waiting ??= setTimeout(drawPicture, PART_MS, data).unref();
      else {
        clearTimeout(waiting);
        await drawPicture(data);
      }
      await pace.next();
      unlessGone(cast.send('Page.screencastFrameAck', { sessionId }));
    });
    return next;
  }

  function stopShowing(): void {
    const last = shown;
    shown = null;
    if (!last) return;
    // An open dialog counts as refused, since nobody has accepted it.
    unlessGone(last.dialog?.dismiss());
    last.freeze.stop();
    unlessGone(last.cast.detach());
    unlessGone(last.view.layOut(PARKED_SIZE));
  }

  async function bringBack(): Promise<void> {
    if (!away) return;
    away = false;
    // If the browser has ended, its own window is gone too, which makes this call fail. The view must still
    // be removed from the page.
    await unlessGone(ownWindow?.close());
  }

  const isDrawn = (one: Shown) => shown === one && visible && !away && !one.crashed && !isUnseen;

  function startPictures({ cast, size: { width, height } }: Shown): void {
    if (isUnseen) return;
    const options = { format: 'jpeg', quality: 80, sendLastFrame: true } as const;
    const start = () => cast.send('Page.startScreencast', { ...options, maxWidth: width, maxHeight: height });
    // Newer browsers refuse another size while they are sending pictures.
    const startAnew = (error: unknown) => {
      if (!/already active/.test(messageOf(error))) throw error;
      unlessGone(cast.send('Page.stopScreencast'));
      return start();
    };
    unlessGone(start().catch(startAnew));
  }

  /** Lays out the page for the area on the screen, and requests pictures of exactly that size. */
  async function draw(next: Shown, size: { width: number; height: number }, page: PageMeasures) {
    const { view, cast } = next;
    const { screenInfos } = await client.send('Emulation.getScreenInfos');
    const isHere = ({ left, top, width, height }: Protocol.Emulation.ScreenInfo) =>
      page.left >= left && page.left < left + width && page.top >= top && page.top < top + height;
    const { devicePixelRatio } = screenInfos.find(isHere) ?? screenInfos[0];
    const { ratio } = page;
    const zoom = ratio / devicePixelRatio;
    const width = Math.max(1, Math.round(size.width * zoom));
    const height = Math.max(1, Math.round(size.height * zoom));
    next.layout = { width, height };
    // Not awaited, so that a page that does not answer is shown too.
    unlessGone(view.layOut({ width, height, scale: 0 }));
    unlessGone(cast.send('Page.setInterceptFileChooserDialog', { enabled: true }));
    next.size = { width: Math.ceil(size.width * ratio), height: Math.ceil(size.height * ratio) };
    if (visible) startPictures(next);
    return zoom;
  }

  /** Regularly asks which mouse pointer the page wants, and once more when the mouse has stopped. */
  async function followPointer(look: () => Promise<string | undefined>): Promise<void> {
    lookUp = look;
    if (following) return;
    following = true;
    while (lookUp) {
      const ask = lookUp;
      lookUp = null;
      const cursor = await ask().catch(() => undefined);
      if (cursor) await unlessGone(call('setCursor', cursor));
      await pause(CURSOR_MS, undefined, { ref: false });
    }
    following = false;
  }

  async function receive(message: SurfaceMessage): Promise<void> {
    if (message.type === 'visible') {
      visible = message.visible;
      if (visible) await showAgain();
      else await shown?.cast.send('Page.stopScreencast');
      return;
    }
    if (!shown) return;
    const { view, cast, factor, probe, dialog } = shown;
    if (message.type === 'own-window') {
      if (!message.open) await bringBack();
      else if (ownWindow) {
        away = true;
        await cast.send('Page.stopScreencast');
        await cast.send('Page.setInterceptFileChooserDialog', { enabled: false });
        await ownWindow.open(view);
      }
      await showAgain();
      await askUser();
    } else if (message.type === 'answer') {
      shown.dialog = undefined;
      await (message.accepted ? dialog?.accept(message.text) : dialog?.dismiss());
    } else if (message.type === 'reload') {
      await view.page.reload();
    } else if (busy && message.type !== 'wheel') {
      if (message.type !== 'mouse' || message.kind === 'mousePressed') await call('tellBusy');
    } else if (message.type === 'back') {
      await go(cast, -1);
    } else if (message.type === 'choice') {
      await probe.choose(message.index);
    } else {
      pace.hurry();
      const step = stepOf(message);
      if (step !== 0) return go(cast, step);
      sendInput(cast, message, factor);
      if (isWriting(message)) onWriting?.();
      if (message.type === 'mouse') await followMouse(shown, message);
    }
  }

  async function followMouse({ factor, probe }: Shown, mouse: MouseMessage): Promise<void> {
    const [x, y] = [mouse.x * factor, mouse.y * factor];
    if (mouse.kind === 'mouseMoved') followPointer(() => probe.cursorAt(x, y));
    if (mouse.kind !== 'mousePressed') return;
    if (mouse.button === 2) onMissing?.('menu');
    if (mouse.button !== 0) return;
    const list = await probe.listAt(x, y);
    if (list) {
      const { x: left, y: top, width, height } = list;
      await call('showList', {
        ...list,
        x: left / factor,
        y: top / factor,
        width: width / factor,
        height: height / factor,
      });
    } else if (await probe.hasPickerAt(x, y)) onMissing?.('picker');
  }

  client.on('Runtime.executionContextCreated', ({ context }) => {
    if (context.auxData?.frameId === mainFrame && context.name === WORLD) world = context;
  });
  client.on('Runtime.executionContextsCleared', () => {
    world = null;
    stopShowing();
  });
  // Without this, pictures would be sent for ever after a window was closed.
  window.page.browser().once('disconnected', () => {
    world = null;
    stopShowing();
  });
  client.on('Runtime.bindingCalled', (event) => {
    if (event.name === binding && event.executionContextId === world?.id) {
      unlessGone(receive(JSON.parse(event.payload)));
    }
  });

  async function show(view: View, measured: MeasuredArea): Promise<boolean> {
    const page = await call('measure');
    if (!page || !view.isOpen()) return false;
    visible = page.visible;
    const placement = place(measured, page, lastScale);
    lastScale = placement.scale;
    if (!placement.area) {
      await hide();
      return false;
    }
    if (shown?.view !== view) {
      const next = await startShowing(view, measured);
      stopShowing();
      await bringBack();
      shown = next;
      next.freeze.expect();
    }
    shown.measured = measured;
    const look = { hint: ownWindow ? busy || hint : null, busy, away, crashed: shown.crashed };
    const size = await call('place', placement.area, look);
    // Requesting pictures of a crashed page would end the whole browser.
    if (size && !away && !shown.crashed) shown.factor = await draw(shown, size, page);
    return true;
  }

  /** Shows a dialog of the page to the user. In its own window, the browser does that itself. */
  async function askUser(): Promise<void> {
    const { dialog, view } = shown ?? {};
    if (!dialog || away) return;
    const kind = dialog.type() as 'alert' | 'confirm' | 'prompt';
    const site = URL.parse(view?.page.url() ?? '')?.host ?? '';
    await call('ask', { kind, site, text: dialog.message(), value: dialog.defaultValue() });
  }

  async function hide(): Promise<void> {
    stopShowing();
    await bringBack();
    await call('place', null);
  }

  async function rest(measured: MeasuredArea): Promise<void> {
    stopShowing();
    await bringBack();
    const page = await call('measure');
    const area = page && place(measured, page, lastScale).area;
    await call('place', area, { hint: null, busy: '', away: false, crashed: false, rests: true });
  }

  // Calls run one after another, so that the last one determines what is shown.
  let turn: Promise<unknown> = Promise.resolve();
  const inTurn = <T>(work: () => Promise<T>): Promise<T> => {
    const result = turn.then(work);
    turn = result.catch(() => {});
    return result;
  };
  const showAgain = () => inTurn(async () => shown && show(shown.view, shown.measured));

  await client.send('Page.enable');
  await client.send('Runtime.enable');
  await client.send('Runtime.addBinding', { name: binding, executionContextName: WORLD });
  await client.send('Page.addScriptToEvaluateOnNewDocument', {
    source: surfaceScript(name, binding),
    worldName: WORLD,
    runImmediately: true,
  });
  return {
    show: (view, measured) => inTurn(() => show(view, measured)),
    hide: () => inTurn(hide),
    rest: (measured) => inTurn(() => rest(measured)),
    forgetPicture: () => void unlessGone(inTurn(() => call('forgetPicture'))),
    setHint(next) {
      if (hint === next) return;
      hint = next;
      unlessGone(showAgain());
    },
    setBusy(next) {
      if (busy === next) return;
      busy = next;
      // An agent that is working there cannot wait for an answer, so the dialog counts as refused.
      if (busy) unlessGone(shown?.dialog?.dismiss());
      unlessGone(showAgain());
    },
    focus: () => void unlessGone(call('focus')),
    ask(view, dialog) {
      if (shown?.view !== view) return false;
      shown.dialog = dialog;
      unlessGone(askUser());
      return true;
    },
  };
}

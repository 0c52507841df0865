// Draws a view on top of the window's page, and handles the user's input for it. Runs in an isolated world,
// so that the page's scripts cannot see it. The functions are sent as text, so they cannot use anything from
// outside.

import type { Area } from './placement.ts';
import { sendKeys, sendPointer } from './surface-input.ts';
import { createOverlays, type Overlays } from './surface-overlays.ts';
import {
  buildParts,
  type OpenList,
  type Parts,
  type Post,
  type Question,
  STYLE,
  type SurfaceMessage,
} from './surface-parts.ts';

export interface Look {
  /** A line below the view with a link to the browser's own window; null when there is no display for one. */
  hint: string | null;
  /** The message for a user who clicks or types while an agent is working on the page. */
  busy: string;
  /** The view is now shown in the browser's own window. */
  away: boolean;
  /** The page has crashed. Its last picture is hidden, since it would look as if the page still worked. */
  crashed: boolean;
  /** Only the last picture is shown. */
  rests?: boolean;
}

export interface PageMeasures {
  width: number;
  height: number;
  /** Converts the page's pixels to those of the screen. */
  ratio: number;
  /** The position of the window on the screen. */
  left: number;
  top: number;
  visible: boolean;
}

/**
 * The functions that the main process calls. In the surface's world, they are in the global variable `name`.
 */
export interface Surface {
  measure(): PageMeasures;
  /** Returns the size that is left for the view. Null removes everything from the page. */
  place(area: Area | null, look?: Look): { width: number; height: number };
  draw(jpeg: string): Promise<void>;
  /** After this, the last picture is not shown in place of the view any more. */
  forgetPicture(): void;
  setCursor(cursor: string): void;
  /** The user has clicked or typed where only scrolling is possible now. */
  tellBusy(): void;
  allowBack(can: boolean): void;
  /** Gives the view the focus, unless the user is typing in a field of the page. */
  focus(): void;
  showList(list: OpenList): void;
  ask(question: Question | null): void;
}

export function surfaceScript(name: string, binding: string): string {
  return `(() => {
    if (window !== top || globalThis[${JSON.stringify(name)}]) return;
    const post = (message) => globalThis[${JSON.stringify(binding)}](JSON.stringify(message));
    const parts = (${buildParts})(${JSON.stringify(STYLE)});
    (${sendPointer})(parts, post);
    (${sendKeys})(parts, post);
    const overlays = (${createOverlays})(parts, post);
    globalThis[${JSON.stringify(name)}] = (${buildSurface})(parts, overlays, post);
  })()`;
}

function buildSurface(
  { host, root, stage, canvas, keys, element, button }: Parts,
  { showList, ask, close }: Overlays,
  post: Post,
): Surface {
  const picture = canvas.getContext('2d', { alpha: false });
  let lastCome = 0;
  let lastDrawn = 0;

  const hint = element('span');
  const toWindow = button("Open in the browser's own window ↗", '', () =>
    post({ type: 'own-window', open: true }),
  );
  toWindow.title = 'For password managers, passkeys, permissions and whatever else does not work here';
  const back = button('← Back', '', () => post({ type: 'back' }));
  const line = element('div', 'line', '', back, hint, toWindow);
  const notice = element('div', 'notice');
  notice.setAttribute('role', 'status');
  notice.hidden = true;
  let noticed: ReturnType<typeof setTimeout> | undefined;
  const instead = (text: string, way: string, message: SurfaceMessage) =>
    element(
      'div',
      'instead',
      '',
      element('div', '', text),
      button(way, 'primary', () => post(message)),
    );
  const crashed = instead('This page has crashed.', 'Load it again', { type: 'reload' });
  const away = instead("This page is open in the browser's own window.", 'Bring it back here', {
    type: 'own-window',
    open: false,
  });
  stage.append(notice, crashed, away);
  root.append(line);

  document.addEventListener('visibilitychange', () =>
    post({ type: 'visible', visible: document.visibilityState === 'visible' }),
  );

  return {
    measure: () => ({
      width: innerWidth,
      height: innerHeight,
      ratio: devicePixelRatio,
      left: screenX,
      top: screenY,
      visible: document.visibilityState === 'visible',
    }),
    place(wanted, look) {
      const rests = look?.rests === true;
      // Before the first picture, there is nothing to leave on the page.
      const area = rests && lastDrawn === 0 ? null : wanted;
      host.toggleAttribute('data-rests', rests);
      if (!area || rests) {
        close();
        keys.blur();
      }
      if (rests) canvas.style.opacity = '';
      if (!area) {
        host.removeAttribute('data-shown');
        // The last picture must not appear again before the next one has arrived.
        canvas.style.opacity = '0';
        return { width: 0, height: 0 };
      }
      line.hidden = typeof look?.hint !== 'string';
      hint.textContent = look?.hint ?? '';
      hint.title = look?.hint ?? '';
      notice.textContent = look?.busy ?? '';
      if (!look?.busy) notice.hidden = true;
      back.hidden = Boolean(look?.busy);
      crashed.hidden = !look?.crashed;
      away.hidden = !look?.away;
      toWindow.disabled = look?.away ?? false;
      if (!host.isConnected) document.documentElement.append(host);
      host.setAttribute('data-shown', '');
      const { style } = host;
      style.left = `${area.x}px`;
      style.top = `${area.y}px`;
      style.width = `${area.width}px`;
      style.height = `${area.height}px`;
      return { width: stage.clientWidth, height: stage.clientHeight };
    },
    async draw(jpeg) {
      const turn = ++lastCome;
      // This faster function is missing in some browsers of the last years.
      const quick = Uint8Array as { fromBase64?(text: string): Uint8Array<ArrayBuffer> };
      const bytes =
        quick.fromBase64?.(jpeg) ?? Uint8Array.from(atob(jpeg), (character) => character.charCodeAt(0));
      const image = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
      // Several pictures are decoded at the same time, and an older one must not replace a newer one.
      if (turn < lastDrawn) return image.close();
      lastDrawn = turn;
      if (canvas.width !== image.width) canvas.width = image.width;
      if (canvas.height !== image.height) canvas.height = image.height;
      // If the size fits, the picture is drawn without scaling, since even half a pixel would blur all text.
      const [width, height] = [image.width / devicePixelRatio, image.height / devicePixelRatio];
      const fits = Math.abs(width - stage.clientWidth) < 1 && Math.abs(height - stage.clientHeight) < 1;
      canvas.style.width = fits ? `${width}px` : '100%';
      canvas.style.height = fits ? `${height}px` : '100%';
      picture?.drawImage(image, 0, 0);
      canvas.style.opacity = '';
      image.close();
    },
    forgetPicture() {
      lastDrawn = 0;
    },
    setCursor(cursor) {
      canvas.style.cursor = cursor;
    },
    tellBusy() {
      notice.hidden = false;
      clearTimeout(noticed);
      noticed = setTimeout(() => {
        notice.hidden = true;
      }, 4_000);
    },
    focus() {
      const isInField = document.activeElement?.matches('input, textarea, select, [contenteditable]');
      if (!isInField) keys.focus({ preventScroll: true });
    },
    allowBack(can) {
      back.disabled = !can;
    },
    showList,
    ask,
  };
}

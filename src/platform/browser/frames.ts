// Pictures of hidden pages. A hidden page only paints while somebody requests frames; without that, a
// screenshot would never arrive.

import type { CDPSession, Page } from 'puppeteer-core';

const CAPTURE_MS = 10_000;

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface CaptureOptions {
  /** The quality of the JPEG, 1 to 100. Default: 80. */
  quality?: number;
  /** The part to capture, in pixels of the page. Default: the whole view. */
  clip?: Rectangle;
  /**
   * The area extends beyond the view, so the page becomes larger for a moment. The user may notice this if
   * the page is visible.
   */
  beyondView?: boolean;
  timeout?: number;
}

/**
 * Makes the page paint as if it were visible, until this is switched off or the session ends. Only three tiny
 * frames are sent, since the browser then waits for an acknowledgement.
 */
export function askForFrames(session: CDPSession, on: boolean): Promise<void> {
  if (!on) return session.send('Page.stopScreencast');
  return session.send('Page.startScreencast', { format: 'jpeg', quality: 1, maxWidth: 16, maxHeight: 16 });
}

/**
 * Called before a picture is taken of a page; what it returns is called afterwards. The browser changes the
 * layout for a picture and then restores the one from before, also if the page got another one meanwhile.
 */
type KeepLayout = () => () => Promise<void>;
const layoutKeepers = new WeakMap<Page, KeepLayout>();
export const keepLayout = (page: Page, keep: KeepLayout) => void layoutKeepers.set(page, keep);

/**
 * A JPEG in base64. Unlike the library's own function, it has a time limit and does not block other pages.
 */
export async function capturePage(
  page: Page,
  { quality = 80, clip, beyondView, timeout = CAPTURE_MS }: CaptureOptions = {},
): Promise<string> {
  const session = await page.createCDPSession();
  const restoreLayout = layoutKeepers.get(page)?.();
  try {
    askForFrames(session, true).catch(() => {});
    const { data } = await session.send(
      'Page.captureScreenshot',
      {
        format: 'jpeg',
        quality,
        captureBeyondViewport: beyondView,
        ...(clip && { clip: { ...clip, scale: 1 } }),
      },
      { timeout },
    );
    return data;
  } finally {
    session.detach().catch(() => {});
    await restoreLayout?.();
  }
}

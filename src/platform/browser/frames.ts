// Pictures of pages that nobody looks at. Such a page paints only while somebody asks for frames, and a
// picture of one that does not paint would never come.

import type { CDPSession, Page } from 'puppeteer-core';

const CAPTURE_MS = 10_000;

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface CaptureOptions {
  /** 1 to 100; 80 when absent. */
  quality?: number;
  /** In pixels of the page; the whole view when absent. */
  clip?: Rectangle;
  /** The rectangle reaches past the view: the page is laid out larger for a moment, which a user who looks may see. */
  beyondView?: boolean;
  timeout?: number;
}

/**
 * Has the page paint as if it were shown, for as long as the session lives or until it is switched off:
 * three tiny frames arrive, none is acknowledged, and no more come.
 */
export function askForFrames(session: CDPSession, on: boolean): Promise<void> {
  if (!on) return session.send('Page.stopScreencast');
  return session.send('Page.startScreencast', { format: 'jpeg', quality: 1, maxWidth: 16, maxHeight: 16 });
}

/** JPEG as base64. Unlike the client's own way it fails in time, and holds up no other page meanwhile. */
export async function capturePage(
  page: Page,
  { quality = 80, clip, beyondView, timeout = CAPTURE_MS }: CaptureOptions = {},
): Promise<string> {
  const session = await page.createCDPSession();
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
  }
}

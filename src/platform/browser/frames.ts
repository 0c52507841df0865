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
  /** Quality of the JPEG, 1 to 100; 80 when absent. */
  quality?: number;
  /** The part to capture, in pixels of the page; the whole view when absent. */
  clip?: Rectangle;
  /** The rectangle reaches past the view: the page grows for a moment, which a user who looks may see. */
  beyondView?: boolean;
  timeout?: number;
}

/**
 * Makes the page paint as if it were shown, until the session ends or this is switched off. The browser sends
 * three tiny frames; since none is acknowledged, no more come.
 */
export function askForFrames(session: CDPSession, on: boolean): Promise<void> {
  if (!on) return session.send('Page.stopScreencast');
  return session.send('Page.startScreencast', { format: 'jpeg', quality: 1, maxWidth: 16, maxHeight: 16 });
}

/** A JPEG as base64. Unlike the client's own way it fails in time, and holds up no other page meanwhile. */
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

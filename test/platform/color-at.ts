import type { Page } from 'puppeteer-core';

/** The colour that a person sees at one point of a page: red, green and blue, each from 0 to 8. */
export async function colorAt(page: Page, x: number, y: number): Promise<number[]> {
  const picture = await page.screenshot({ encoding: 'base64', clip: { x, y, width: 1, height: 1 } });
  return page.evaluate(async (data) => {
    const canvas = new OffscreenCanvas(1, 1).getContext('2d');
    const bytes = Uint8Array.from(atob(data), (character) => character.charCodeAt(0));
    canvas?.drawImage(await createImageBitmap(new Blob([bytes])), 0, 0);
    return [...(canvas?.getImageData(0, 0, 1, 1).data ?? [])]
      .slice(0, 3)
      .map((part) => Math.round(part / 32));
  }, picture);
}

// Works out where a view goes and how it is laid out, from the area that a page measured for it.

export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** An area in CSS pixels, with the size of the page at the moment of measuring. */
export interface MeasuredArea extends Area {
  vw: number;
  vh: number;
}

export interface Placement {
  /** In the page's present pixels, cut at its edges; null when nothing of the view is visible. */
  area: Area | null;
  /** The last scale on which both directions agreed; pass it in next time. */
  scale?: number;
}

/** When the two directions differ by more than this, the window is in the middle of an animation. */
const TOLERANCE = 0.02;

export function place(
  measured: MeasuredArea,
  page: { width: number; height: number },
  lastScale?: number,
): Placement {
  const across = page.width / measured.vw;
  const down = page.height / measured.vh;
  const coherent = Math.abs(across - down) <= TOLERANCE * Math.max(across, down);
  const scale = coherent ? across : (lastScale ?? across);

  const left = clamp(measured.x * scale, page.width);
  const top = clamp(measured.y * scale, page.height);
  const right = clamp((measured.x + measured.width) * scale, page.width);
  const bottom = clamp((measured.y + measured.height) * scale, page.height);
  const area = { x: left, y: top, width: right - left, height: bottom - top };
  return { area: area.width > 0 && area.height > 0 ? area : null, scale: coherent ? across : lastScale };
}

const clamp = (value: number, limit: number) => Math.round(Math.min(Math.max(value, 0), limit));

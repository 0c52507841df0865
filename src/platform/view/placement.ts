// Calculates the position and layout of a view, from the area that the window's page has measured.

export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** An area in CSS pixels, and the size of the page when it was measured. */
export interface MeasuredArea extends Area {
  vw: number;
  vh: number;
}

export interface Placement {
  /** In the page's current pixels, clipped to its edges; null when nothing of the view is visible. */
  area: Area | null;
  /** The last scale for which width and height agreed. Pass it in the next time. */
  scale?: number;
}

/** If the two directions differ by more than this, the window is being animated. */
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

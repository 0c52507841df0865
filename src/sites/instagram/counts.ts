const UNITS: Record<string, number> = { k: 1e3, m: 1e6, b: 1e9 };

/** A number as the site shows it, such as "15,300" or "1.2K"; null for anything else. */
export function compactNumber(printed: string | null | undefined): number | null {
  const [, digits, unit = ''] =
    /^(\d+(?:\.\d+)?|\.\d+)\s*([kmb]?)$/i.exec((printed ?? '').replaceAll(',', '').trim()) ?? [];
  return digits === undefined ? null : Math.round(Number(digits) * (UNITS[unit.toLowerCase()] ?? 1));
}

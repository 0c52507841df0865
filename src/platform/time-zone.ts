// The computer's time zone. Node keeps the one in which it started, however long it runs.

/** Takes over the present one, and answers whether that is another than before. */
export function followTimeZone(): boolean {
  // Somebody has chosen one for this process.
  if (process.env.TZ) return false;
  const before = timeZone();
  // Any change of this variable makes Node ask the computer again, also when there was none.
  delete process.env.TZ;
  return timeZone() !== before;
}

const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

// The computer's time zone. Node keeps the one in which it started, however long it runs.

/** Takes over the computer's present time zone; true when it has changed. */
export function followTimeZone(): boolean {
  // A time zone was chosen for this process.
  if (process.env.TZ) return false;
  const before = timeZone();
  // Any change of this variable makes Node ask the computer again, even deleting one that was not set.
  delete process.env.TZ;
  return timeZone() !== before;
}

const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

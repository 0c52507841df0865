// Follows changes of the computer's time zone. By itself, Node keeps the one from its start.

/** Switches to the computer's current time zone; true when it has changed. */
export function followTimeZone(): boolean {
  // If TZ is set, the user has chosen a time zone for this process.
  if (process.env.TZ) return false;
  const before = timeZone();
  // Any change to this variable makes Node read the time zone again, even deleting it when it was not set.
  delete process.env.TZ;
  return timeZone() !== before;
}

const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

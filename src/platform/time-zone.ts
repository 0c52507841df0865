// Follows changes of the computer's time zone. By itself, Node keeps the one from its start.

/**
 * Switches to the computer's current time zone; true when it has changed. `current` is needed on Windows, where
 * Node cannot read the time zone again.
 */
export function followTimeZone(current?: string): boolean {
  // If TZ is set, the user has chosen a time zone for this process.
  if (process.env.TZ) return false;
  const before = timeZone();
  if (current) process.env.TZ = current; // on Windows, Node keeps this time zone after the next line
  // Any change to this variable makes Node read the time zone again, even deleting it when it was not set.
  delete process.env.TZ;
  return timeZone() !== before;
}

const timeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

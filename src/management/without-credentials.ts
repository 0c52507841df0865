// Removes secrets from answers, since these sometimes contain whole records.

const SECRETS = new Set([
  'apikey',
  'tarvoaitoken',
  'password',
  'smtppass',
  'smtppassword',
  'token',
  'githubtoken',
  'fbaccesstoken',
  'accesstoken',
  'refreshtoken',
]);
const SECRET_ENDINGS = /(?:apikey|accesstoken|refreshtoken|password|secret)$/;
const DEEPEST = 12;

/**
 * Case and punctuation are dropped first, so "smtp_pass" and "smtpPass" both become "smtppass",
 * which is in the set.
 */
function isCredential(key: string): boolean {
  const plain = key.replace(/[^a-z\d]/gi, '').toLowerCase();
  return SECRETS.has(plain) || SECRET_ENDINGS.test(plain);
}

/**
 * The input is not changed, since arrays and objects are rebuilt. A credential's key is left out
 * altogether, with everything it holds, rather than blanked.
 */
export function withoutCredentials<T>(value: T, depth = 0): T {
  if (value === null || typeof value !== 'object' || depth > DEEPEST) return value;
  if (Array.isArray(value)) return value.map((item) => withoutCredentials(item, depth + 1)) as T;
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, held]) =>
      isCredential(key) ? [] : [[key, withoutCredentials(held, depth + 1)]],
    ),
  ) as T;
}

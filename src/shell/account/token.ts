import { hasExpired } from '../../shared/shared.ts';
import type { AccountUser } from '../../store/store.ts';

/**
 * The user in a session token; null when it has expired or is malformed. Only the backend can check its
 * signature.
 */
export function userOf(token: string): AccountUser | null {
  const parts = token.split('.');
  if (parts.length !== 3) return null;
  try {
    const { exp, ...user } = JSON.parse(Buffer.from(parts[1], 'base64url').toString());
    return hasExpired(exp) ? null : user;
  } catch {
    return null;
  }
}

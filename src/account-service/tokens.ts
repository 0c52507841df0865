// The tokens that prove a session: three base64url parts, of which the last is a signature with a key
// that was made on this computer and never leaves it.

import { createHmac, randomBytes, randomUUID, timingSafeEqual } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { hasExpired } from '../shared/shared.ts';
import { writeWhole } from '../store/store.ts';
import type { Records } from './records.ts';
import type { Person } from './sign-in.ts';

export interface Tokens {
  issue(user: Person): string;
  /**
   * The token's user. Null unless the token was made here, has not run out and its session has not been
   * ended.
   */
  read(token: unknown): { user: Person } | null;
  /** Ends the token's session when the user signs out. The token is invalid from then on. */
  end(token: unknown): void;
}

interface Claims extends Person {
  /** The id of the session. */
  jti: string;
  /** When the token was made, in seconds since 1970, like `exp`. */
  iat: number;
  exp: number;
}

const LIFETIME_SECONDS = 90 * 24 * 60 * 60;
const HEADER = encode({ alg: 'HS256', typ: 'JWT' });

export function createTokens(keyFile: string, records: Pick<Records, 'endSession' | 'isEnded'>): Tokens {
  const key = keptKey(keyFile);
  const sign = (text: string) => createHmac('sha256', key).update(text).digest();

  const claimsOf = (token: unknown): Claims | null => {
    const [header, body, signature = ''] = String(token).split('.');
    const expected = sign(`${header}.${body}`);
    const given = Buffer.from(signature, 'base64url');
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) return null;
    const claims: Claims = JSON.parse(Buffer.from(body, 'base64url').toString());
    return hasExpired(claims.exp) || records.isEnded(claims.jti) ? null : claims;
  };

  return {
    issue(user) {
      const iat = Math.floor(Date.now() / 1000);
      const claims: Claims = { ...user, jti: randomUUID(), iat, exp: iat + LIFETIME_SECONDS };
      const text = `${HEADER}.${encode(claims)}`;
      return `${text}.${sign(text).toString('base64url')}`;
    },
    read(token) {
      const claims = claimsOf(token);
      if (!claims) return null;
      const { jti, iat, exp, ...user } = claims;
      return { user };
    },
    end(token) {
      const claims = claimsOf(token);
      if (claims) records.endSession(claims.jti, claims.exp);
    },
  };
}

/** A lost or damaged key is replaced; the user then signs in again. */
function keptKey(file: string): Buffer {
  try {
    const key = readFileSync(file);
    if (key.length === 32) return key;
  } catch {}
  const key = randomBytes(32);
  writeWhole(file, key);
  return key;
}

function encode(value: object): string {
  return Buffer.from(JSON.stringify(value)).toString('base64url');
}

// A program that prints the encryption key stored in the keychain under the given service and account. If
// there is none, it creates one first. Fails without a keychain.

import { randomBytes } from 'node:crypto';
import { Entry } from '@napi-rs/keyring';

const [service, account] = process.argv.slice(2);
// Linux also has a store that is cleared when the computer restarts, which must not be used.
const entry = new Entry(service, account, { linux: { store: 'secret-service' } });

// Null means that there is no key yet. A locked keychain throws instead.
if (entry.getSecret() === null) entry.setSecret(randomBytes(32));
process.stdout.write(Buffer.from(entry.getSecret() ?? []).toString('base64'));

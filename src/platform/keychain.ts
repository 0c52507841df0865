// A program: prints the data key that the keychain holds under the service and account it is given,
// and puts a new one there first when there is none. Fails without a keychain.

import { randomBytes } from 'node:crypto';
import { Entry } from '@napi-rs/keyring';

const [service, account] = process.argv.slice(2);
// Linux also has a store that forgets everything when the computer restarts.
const entry = new Entry(service, account, { linux: { store: 'secret-service' } });

// Null means that there is no key yet; a keychain that stays locked throws.
if (entry.getSecret() === null) entry.setSecret(randomBytes(32));
process.stdout.write(Buffer.from(entry.getSecret() ?? []).toString('base64'));

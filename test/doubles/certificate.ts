// A self-signed certificate for stand-ins, created for each test run. Browsers accept it only if they get its
// fingerprint, and other programs only if they are told to trust it.

import { createHash, generateKeyPairSync, randomUUID, sign } from 'node:crypto';

export interface TestCertificate {
  key: string;
  cert: string;
  /** For the browser's option `--ignore-certificate-errors-spki-list`. */
  fingerprint: string;
}

export function makeCertificate(host = 'Stand-in'): TestCertificate {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const publicInfo = publicKey.export({ type: 'spki', format: 'der' });
  const algorithm = sequence(Buffer.from('06082a8648ce3d040302', 'hex')); // ECDSA with SHA-256
  const named = (kind: string, text: string) =>
    element(0x31, sequence(Buffer.from(kind, 'hex'), element(0x0c, text)));
  // Each certificate has a unique name, so that a program that trusts several for the same host finds the
  // right one.
  const name = sequence(named('0603550403', host), named('060355040a', randomUUID()));
  const day = 24 * 60 * 60 * 1000;
  const validity = sequence(time(Date.now() - day), time(Date.now() + 30 * day));
  const serial = element(0x02, Buffer.from([1]));
  const content = sequence(serial, algorithm, name, validity, name, publicInfo);
  const signature = element(0x03, Buffer.concat([Buffer.from([0]), sign('sha256', content, privateKey)]));
  const der = sequence(content, algorithm, signature);
  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${der.toString('base64').replace(/.{64}/g, '$&\n')}\n-----END CERTIFICATE-----\n`,
    fingerprint: createHash('sha256').update(publicInfo).digest('base64'),
  };
}

const sequence = (...parts: Buffer[]) => element(0x30, Buffer.concat(parts));

const time = (at: number) => element(0x17, `${new Date(at).toISOString().replace(/^..|[-:T]|\.\d+/g, '')}`);

function element(tag: number, content: Buffer | string): Buffer {
  const body = Buffer.from(content);
  const { length } = body;
  const size = length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255];
  return Buffer.concat([Buffer.from([tag, ...size]), body]);
}

// Sends one e-mail over one connection to the user's mail server, which is encrypted before the password is
// sent. Until the text is sent, an error means that nothing was sent. After that, only the server's answer
// tells.

import { Readable } from 'node:stream';
import type SMTPConnection from 'nodemailer/lib/smtp-connection';
import { tlsOfPort } from '../../shared/shared.ts';

export interface SmtpLogin {
  host: string;
  port: number;
  /** The user's choice, for ports that can be used both ways. */
  secure: boolean;
  username: string;
  password: string;
}

export interface Submission {
  from: string;
  to: string;
  message: Buffer;
  /** Called right before the text is sent. An error thrown here prevents that. */
  release(): void;
  /** Aborts the attempt at any step. */
  signal: AbortSignal;
}

type Connection = SMTPConnection;

const CONNECT_MS = 20_000;
/** For every step except the server's check of the text, which may take long. */
const STEP_MS = 30_000;

/** Connects and logs in, and sends nothing. */
export const tryLogin = (login: SmtpLogin): Promise<void> => loggedIn(login, async () => {});

/** Returns the new Message-ID if the server replaced the e-mail's own, which few do. */
export function submit(login: SmtpLogin, submission: Submission): Promise<string | undefined> {
  const { from, to, message, release, signal } = submission;
  const handOver = async (connection: Connection) => {
    const released = Promise.withResolvers<void>();
    const content = Readable.from(
      (function* () {
        try {
          release();
        } catch (error) {
          released.reject(error);
          throw error;
        }
        released.resolve();
        yield message;
      })(),
    );
    const taken = new Promise<string | undefined>((resolve, reject) => {
      connection.send({ from, to: [to], size: message.length }, content, (error, info) => {
        if (error) reject(error);
        else resolve(info?.serverMessageId);
      });
    });
    await inTime(Promise.race([released.promise, taken]), STEP_MS);
    return taken;
  };
  return loggedIn(login, handOver, signal);
}

async function loggedIn<T>(
  login: SmtpLogin,
  work: (connection: Connection) => Promise<T>,
  signal?: AbortSignal,
): Promise<T> {
  signal?.throwIfAborted();
  const { host, port, username: user, password: pass } = login;
  const secure = tlsOfPort(port) ?? login.secure;
  const { default: SMTPConnection } = await import('nodemailer/lib/smtp-connection');
  signal?.throwIfAborted();
  const connection = new SMTPConnection({
    host,
    port,
    secure,
    requireTLS: !secure,
    tls: { minVersion: 'TLSv1.2' },
    connectionTimeout: CONNECT_MS,
    greetingTimeout: STEP_MS,
    // A high limit, since each step has its own time limit here.
    socketTimeout: 10 * STEP_MS,
    socketCloseTimeout: 0,
  });
  const broken = new Promise<never>((_, reject) => {
    connection.on('error', reject);
    signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
  });
  const step = (take: (done: (error?: Error | null) => void) => void) => {
    const done = new Promise<void>((resolve, reject) => take((error) => (error ? reject(error) : resolve())));
    return inTime(Promise.race([done, broken]), CONNECT_MS + STEP_MS);
  };
  try {
    await step((done) => connection.connect(done));
    await step((done) => connection.login({ user, pass }, done)).catch((error) => {
      throw withoutSecrets(error, login);
    });
    const result = await Promise.race([work(connection), broken]);
    connection.quit();
    return result;
  } catch (error) {
    connection.close();
    throw error;
  }
}

/**
 * Some servers repeat a command that they do not understand, including the password, and errors are shown and
 * stored.
 */
function withoutSecrets(error: Error & { response?: string }, { username, password }: SmtpLogin): Error {
  const base64 = (text: string) => Buffer.from(text).toString('base64');
  const secrets = [base64(`\0${username}\0${password}`), base64(password), password].filter(Boolean);
  for (const name of ['message', 'response'] as const) {
    const text = error[name];
    if (text) error[name] = secrets.reduce((clean, secret) => clean.replaceAll(secret, '…'), text);
  }
  return error;
}

async function inTime<T>(work: Promise<T>, ms: number): Promise<T> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(Object.assign(new Error('Timeout'), { code: 'ETIMEDOUT' })), ms);
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}

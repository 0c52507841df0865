// A real PostgreSQL for one test: an ordinary process in a temporary folder, which is deleted at the end. Its
// certificate is not from a known authority.

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  chownSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import pg from 'pg';
import { makeCertificate } from './certificate.ts';
import { openWire, type Wire } from './mail/wire.ts';
import { freePort } from './port.ts';

export interface PostgresServer {
  /** The connection string for its owner. `database` selects another database than the first. */
  address(database?: string): string;
  /** For programs that should trust only this certificate. */
  certificateFile: string;
  password: string;
  /** The connection that `address` uses. */
  wire: Wire;
  /** Runs a query of the owner. */
  query<Row extends pg.QueryResultRow>(sql: string, values?: unknown[]): Promise<Row[]>;
  /** Opens another connection for the owner. */
  connect(database?: string): Promise<pg.Client>;
  close(): Promise<void>;
}

const HOST = 'localhost';
const USER = 'owner';
const PASSWORD = 'p@ss/word#1%';
/** PostgreSQL refuses to run as root. In that case, it uses an account that exists on every Debian. */
const NOBODY = process.getuid?.() === 0 ? { uid: 65_534, gid: 65_534 } : {};

export async function startPostgres({ password = PASSWORD } = {}): Promise<PostgresServer> {
  const folder = mkdtempSync(join(tmpdir(), 'postgres-'));
  const inFolder = (name: string) => join(folder, name);
  const { cert, key } = makeCertificate(HOST);
  mkdirSync(inFolder('data'), { mode: 0o700 });
  writeFileSync(inFolder('password'), password);
  writeFileSync(inFolder('certificate.pem'), cert, { mode: 0o644 });
  writeFileSync(inFolder('key.pem'), key, { mode: 0o600 });
  if (NOBODY.uid !== undefined && NOBODY.gid !== undefined) {
    for (const name of ['.', ...readdirSync(folder)]) chownSync(inFolder(name), NOBODY.uid, NOBODY.gid);
  }
  const log = () => readFileSync(inFolder('log'), 'utf8');
  const run = (program: string, args: string[]) =>
    spawn('sh', ['-c', 'exec "$0" "$@" >> log 2>&1', join(programs(), program), ...args], {
      ...NOBODY,
      cwd: folder,
      stdio: 'ignore',
      env: { LC_ALL: 'C.UTF-8', TZ: 'UTC' },
    });

  const initdb = run('initdb', [
    '--pgdata=data',
    `--username=${USER}`,
    '--pwfile=password',
    '--auth=scram-sha-256',
    '--encoding=UTF8',
    '--no-sync',
  ]);
  const [code] = await once(initdb, 'exit');
  if (code !== 0) throw new Error(`PostgreSQL could not be set up: ${log()}`);
  const port = await freePort();
  const settings = {
    port,
    listen_addresses: '127.0.0.1',
    unix_socket_directories: '',
    ssl: 'on',
    ssl_cert_file: inFolder('certificate.pem'),
    ssl_key_file: inFolder('key.pem'),
    max_connections: 12,
    fsync: 'off',
  };
  const lines = Object.entries(settings).map(([name, value]) => `${name} = '${value}'\n`);
  appendFileSync(inFolder('data/postgresql.conf'), lines.join(''));
  const server = run('postgres', ['-D', 'data']);
  const end = () => server.kill('SIGINT');
  process.once('exit', end);
  const wire = await openWire([port]);

  async function connect(database = 'postgres'): Promise<pg.Client> {
    const client = new pg.Client({
      host: '127.0.0.1',
      port,
      user: USER,
      password,
      database,
      ssl: false,
    });
    client.on('error', () => {});
    await client.connect();
    return client;
  }

  let owner: pg.Client | undefined;
  while (!owner) {
    if (server.exitCode !== null) throw new Error(`PostgreSQL did not start: ${log()}`);
    owner = await connect().catch(() => undefined);
    await pause(20);
  }
  const hand = owner;
  return {
    address: (database = 'postgres') =>
      `postgresql://${USER}:${password}@${HOST}:${wire.ports[0]}/${database}?sslrootcert=${inFolder('certificate.pem')}`,
    certificateFile: inFolder('certificate.pem'),
    password,
    wire,
    query: async (sql, values) => (await hand.query(sql, values)).rows,
    connect,
    async close() {
      await hand.end();
      await wire.close();
      // This disconnects everybody who is still connected.
      if (server.exitCode === null && end()) await once(server, 'exit');
      process.off('exit', end);
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Debian has a separate folder for each version, which is not in the PATH. */
function programs(): string {
  const all = '/usr/lib/postgresql';
  const [latest] = readdirSync(all)
    .sort((a, b) => Number(b) - Number(a))
    .map((version) => join(all, version, 'bin'))
    // For some versions, only the client programs are installed.
    .filter((folder) => existsSync(join(folder, 'initdb')));
  return latest;
}

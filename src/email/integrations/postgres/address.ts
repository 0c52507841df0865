// Reads a connection string as its owner pasted it, also with a password whose characters should have been
// escaped. Most of what stands behind the question mark is left out: nothing there may switch the encryption
// off.

export interface Address {
  host: string;
  port: number;
  user: string;
  password: string;
  database: string;
  /** The certificate of the authority that vouches for the server, where that is none of the usual ones. */
  certificateFile?: string;
  /** What the user sets for each connection, such as the schema in which their tables are. */
  options?: string;
}

export const isConnectionString = (text: string) => /^postgres(ql)?:\/\//i.test(text);

export function readAddress(connString: string): Address {
  const url = urlOf(connString);
  if (!url?.hostname) throw new Error('The connection string names no server. Copy it once more.');
  const user = decoded(url.username) || 'postgres';
  const password = decoded(url.password);
  // Online services offer connection strings to copy that have this in place of the password.
  if (/^\[your[- ]password\]$/i.test(password)) {
    throw new Error(`Put the password of your database in the place of ${password}.`);
  }
  const certificateFile = url.searchParams.get('sslrootcert');
  return {
    host: url.hostname.replace(/^\[|\]$/g, ''),
    port: Number(url.port) || 5432,
    user,
    password,
    database: decoded(url.pathname.slice(1)) || user,
    // "system" stands for the authorities that this computer trusts anyway.
    certificateFile: certificateFile === 'system' ? undefined : certificateFile || undefined,
    options: url.searchParams.get('options') || undefined,
  };
}

/** The server's name; empty when it cannot be told. */
export const hostOf = (connString: string) => urlOf(connString)?.hostname ?? '';

/** What stands between the user and the last @ before the server; it may hold any character. */
const PASSWORD = /^(\w+:\/\/[^:@/]*:)(.*?)@([^@?#]*(\?\w+=.*)?)$/s;

const urlOf = (connString: string) =>
  URL.parse(
    connString
      .trim()
      .replace(
        PASSWORD,
        (_, start, password, rest) => `${start}${encodeURIComponent(decoded(password))}@${rest}`,
      ),
  );

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

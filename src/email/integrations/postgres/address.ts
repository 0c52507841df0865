// Reads a connection string as the user pasted it, even if special characters in the password are not
// escaped. Most parameters after the question mark are ignored, since they could switch off encryption.

export interface Address {
  host: string;
  port: number;
  user: string;
  password: string;
  database: string;
  /** The certificate of the server's authority, if that is not one of the usual ones. */
  certificateFile?: string;
  /** Options that the user sets for the connection, such as the schema with their tables. */
  options?: string;
}

export const isConnectionString = (text: string) => /^postgres(ql)?:\/\//i.test(text);

export function readAddress(connString: string): Address {
  const url = urlOf(connString);
  if (!url?.hostname) throw new Error('The connection string names no server. Copy it once more.');
  const user = decoded(url.username) || 'postgres';
  const password = decoded(url.password);
  // Online services offer connection strings with this placeholder instead of the password.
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
    // "system" means the authorities that this computer trusts anyway.
    certificateFile: certificateFile === 'system' ? undefined : certificateFile || undefined,
    options: url.searchParams.get('options') || undefined,
  };
}

/** The server's name; empty when it cannot be read. */
export const hostOf = (connString: string) => urlOf(connString)?.hostname ?? '';

/**
 * The password: everything between the user name and the last @ before the server. It may contain any
 * character.
 */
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

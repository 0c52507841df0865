// Settings for developers and installations, read from the file `.env` before anything else starts.

import { readFileSync } from 'node:fs';

/**
 * Adds each `NAME=value` line of the file to the environment. Returns an error message when the file cannot
 * be read.
 */
export function loadEnvFile(file: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  let text: string;
  try {
    text = decoded(readFileSync(file));
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' ? undefined : `The settings in ${file} could not be read (${code}).`;
  }
  for (const line of text.split(/\r?\n/)) {
    const [, name, value] = /^\s*(?:export\s+)?([a-z_]\w*)\s*=(.*)$/i.exec(line) ?? [];
    if (name) env[name] = unquoted(value.trim());
  }
  return undefined;
}

/** PowerShell writes UTF-16, which the first two bytes show. */
function decoded(content: Buffer): string {
  const [first, second] = content;
  const encoding =
    first === 0xff && second === 0xfe ? 'utf-16le' : first === 0xfe && second === 0xff ? 'utf-16be' : 'utf-8';
  return new TextDecoder(encoding).decode(content);
}

function unquoted(value: string): string {
  const [, , inside] = /^(["'])(.*)\1$/s.exec(value) ?? [];
  return inside ?? value;
}

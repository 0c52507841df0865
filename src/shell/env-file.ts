// Settings for developers and installations, read from the file `.env` before anything else starts.

import { readFileSync } from 'node:fs';

/** Puts each `NAME=value` line of the file into the environment. Gives a sentence when it cannot be read. */
export function loadEnvFile(file: string, env: NodeJS.ProcessEnv = process.env): string | undefined {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    return code === 'ENOENT' ? undefined : `The settings in ${file} could not be read (${code}).`;
  }
  for (const line of text.replace(/^\uFEFF/, '').split(/\r?\n/)) {
    const [, name, value] = /^\s*([a-z_]\w*)\s*=(.*)$/i.exec(line) ?? [];
    if (name) env[name] = unquoted(value.trim());
  }
  return undefined;
}

function unquoted(value: string): string {
  const [, , inside] = /^(["'])(.*)\1$/s.exec(value) ?? [];
  return inside ?? value;
}

// Extracts the plain text of documents that the user adds to a campaign.

import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { parseCsv } from './csv.ts';
import { decodeText } from './decode-text.ts';

export const SUPPORTED = ['.pdf', '.docx', '.txt', '.md', '.csv', '.tsv'];
const MAX_FILE_BYTES = 5 * 1024 * 1024;
const MAX_TEXT_CHARS = 20_000;
const MAX_TABLE_ROWS = 200;

export interface DocumentText {
  fileName: string;
  text: string;
  chars: number;
  truncated: boolean;
}

/** Fails if any document cannot be read, so that the user need not guess which ones were used. */
export async function extractDocs(filePaths: string[]): Promise<DocumentText[]> {
  const documents: DocumentText[] = [];
  for (const path of filePaths) documents.push(await extractDoc(path));
  return documents;
}

async function extractDoc(path: string): Promise<DocumentText> {
  const fileName = basename(path);
  // Lower case lets "Report.PDF" match; a name without an extension gives an empty string and is
  // refused below.
  const kind = extname(path).toLowerCase();
  if (!SUPPORTED.includes(kind)) {
    throw new Error(`Unsupported file type "${kind}" — use PDF, Word (.docx), text, markdown, or CSV`);
  }
  // Checked before reading, so that an oversized file is never loaded into memory.
  if ((await stat(path)).size > MAX_FILE_BYTES) throw new Error(`${fileName} is too large (max 5 MB)`);
  // Tidying comes before the cut, so surplus blank lines don't use up the character limit.
  const whole = tidied(await plainText(await readFile(path), kind));
  if (!whole) throw new Error(`${fileName} contains no readable text`);
  const text = whole.slice(0, MAX_TEXT_CHARS);
  return { fileName, text, chars: text.length, truncated: whole.length > text.length };
}

async function plainText(bytes: Buffer, kind: string): Promise<string> {
  if (kind === '.pdf') {
    const { extractText } = await import('unpdf');
    // Copies the Buffer into a plain Uint8Array, which the PDF reader expects; `mergePages` gives
    // one string instead of one per page.
    return (await extractText(new Uint8Array(bytes), { mergePages: true })).text;
  }
  if (kind === '.docx') {
    const { default: mammoth } = await import('mammoth');
    return (await mammoth.extractRawText({ buffer: bytes })).value;
  }
  // Binary content becomes empty text, which `extractDoc` then reports as unreadable.
  const text = decodeText(bytes) ?? '';
  if (kind !== '.csv' && kind !== '.tsv') return text;
  const { headers, rows } = parseCsv(text, { hasTabs: kind === '.tsv' });
  // The header line comes on top of the row limit: 500 rows give 201 records. An empty file gives
  // an empty string.
  return [headers, ...rows.slice(0, MAX_TABLE_ROWS)].map((cells) => cells.join(' | ')).join('\n');
}

/**
 * Carriage returns go first, since they would break up the runs of line feeds: "a\r\n\r\n\r\nb"
 * becomes "a\n\nb".
 */
const tidied = (text: string) =>
  text
    .replaceAll('\r', '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

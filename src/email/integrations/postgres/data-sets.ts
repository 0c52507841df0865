// What is copied, in portions: e-mails from where the last copy ended, all direct messages, and what agents
// have done since.

import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { openOutreach } from '../../../outreach/outreach.ts';
import type { Iso, SupabaseSettings } from '../../../shared/shared.ts';
import { readLog } from '../../../store/store.ts';
import type { EmailStore } from '../../store/store.ts';
import { ownerOf, socialRow } from './social-actions.ts';
import {
  DM_MESSAGES,
  DM_PROSPECTS,
  EMAIL_MESSAGES,
  EMAIL_PROSPECTS,
  SOCIAL_ACTIONS,
  type Table,
} from './tables.ts';

export type DataSet = keyof SupabaseSettings['tables'];

export interface Piece {
  table: Table;
  rows: object[];
  /** Where the next copy continues once these rows are written. */
  cursors?: Record<string, string>;
}

export interface Sources {
  emails: EmailStore;
  /**
   * When the copy began. Changes before that are already in the local database; later ones may still be
   * missing.
   */
  begun: Iso;
  userDataDir: string;
  /** The folder with the agents' state files. */
  dataDir: string;
}

/** All cursors begin with it. */
export const CURSOR_PREFIX = 'supabase:';

/** Tables that are copied step by step, and the prefix of the cursors that store how far. */
export const INCREMENTAL_TABLES: [Table, string][] = [
  [EMAIL_PROSPECTS, `${CURSOR_PREFIX}email_prospects:`],
  [EMAIL_MESSAGES, `${CURSOR_PREFIX}email_messages:`],
  [SOCIAL_ACTIONS, `${CURSOR_PREFIX}social`],
];

const PAGE = 200;

export const dataSets: Record<DataSet, (sources: Sources) => Generator<Piece>> = {
  *email(sources) {
    yield* changedRows(sources, 'prospects', EMAIL_PROSPECTS);
    yield* changedRows(sources, 'messages', EMAIL_MESSAGES);
  },

  *dm({ userDataDir }) {
    if (!existsSync(join(userDataDir, 'outreach.db'))) return;
    const outreach = openOutreach(userDataDir, { readOnly: true });
    try {
      const people = outreach.listAllProspects();
      yield { table: DM_PROSPECTS, rows: people.map((row) => ({ ...row, profile: row.profile_json })) };
      const messages = outreach.listAllMessages();
      yield { table: DM_MESSAGES, rows: messages.map((row) => ({ ...row, id: `dm-${row.id}` })) };
    } finally {
      outreach.close();
    }
  },

  *social({ emails, dataDir }) {
    for (const file of filesIn(dataDir)) {
      const owner = ownerOf(file);
      if (!owner) continue;
      const log = readLog(join(dataDir, file)).filter((entry) => entry && typeof entry === 'object');
      if (log.length === 0) continue;
      const [countKey, lastKey] = [`${CURSOR_PREFIX}social:${file}`, `${CURSOR_PREFIX}social-last:${file}`];
      const idAt = (index: number) => socialRow(owner, log[index], index).id;
      let done = Number(emails.getSyncMeta(countKey)) || 0;
      // Also compares the last copied entry: a log can be reset and grow to the same length again.
      if (done > log.length || (done > 0 && idAt(done - 1) !== emails.getSyncMeta(lastKey))) done = 0;
      if (done === log.length) continue;
      yield {
        table: SOCIAL_ACTIONS,
        rows: log.slice(done).map((entry, index) => socialRow(owner, entry, done + index)),
        cursors: { [countKey]: String(log.length), [lastKey]: idAt(log.length - 1) },
      };
    }
  },
};

interface Cursor {
  u: string;
  i: string;
}

function* changedRows(
  { emails, begun }: Sources,
  source: 'prospects' | 'messages',
  table: Table,
): Generator<Piece> {
  const key = `${CURSOR_PREFIX}${table.name}:cursor`;
  let { u, i } = cursorOf(emails.getSyncMeta(key));
  // The clock was set back. Without a reset, everything changed since then would be skipped.
  if (u > begun) u = i = '';
  for (;;) {
    const rows = emails.listChangedSince(source, u, i, PAGE);
    const last = rows.at(-1);
    if (!last) return;
    u = last.updated_at ?? '';
    i = last.id;
    const cursor = u < begun ? { u, i } : { u: begun, i: '' };
    yield {
      table,
      rows: rows.map((row) => ('research_json' in row ? { ...row, research: row.research_json } : row)),
      cursors: { [key]: JSON.stringify(cursor) },
    };
    if (rows.length < PAGE) return;
  }
}

function cursorOf(text: string | null): Cursor {
  try {
    const { u, i } = JSON.parse(text ?? '') as Partial<Cursor>;
    return { u: String(u ?? ''), i: String(i ?? '') };
  } catch {
    return { u: '', i: '' };
  }
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

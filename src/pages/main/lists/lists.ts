// Lists of people: their import, and the progress of the work on them. Used by campaigns.

import type { ListWork } from '../campaigns/campaigns.ts';
import { listCard } from './card.ts';
import { openListImport } from './import/import.ts';
import { startListBook } from './known-lists.ts';
import './lists.css';

export const listWork: ListWork = { importList: openListImport, progress: ({ id }) => listCard(id) };

export const startLists = startListBook;

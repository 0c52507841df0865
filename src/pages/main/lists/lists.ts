// Lists of people whom the user brings along: how one comes in, and how far the work on it has come. Campaigns show both
// in their places.

import type { ListWork } from '../campaigns/campaigns.ts';
import { listCard } from './card.ts';
import { openListImport } from './import/import.ts';
import { startListBook } from './known-lists.ts';
import './lists.css';

export const listWork: ListWork = { importList: openListImport, progress: ({ id }) => listCard(id) };

export const startLists = startListBook;

import type { Page } from 'puppeteer-core';
import type { PublishItem, PublishResult } from '../../engine/engine.ts';

/**
 * The last look before somebody below the user's own post is answered: a refusal when the user has done so by
 * hand, or when nobody can tell. Other texts pass.
 */
export type OwnPostGate = (
  page: Page,
  item: PublishItem,
) => Promise<Extract<PublishResult, { ok: false }> | undefined>;

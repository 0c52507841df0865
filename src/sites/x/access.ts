// Whether the logged-in account can write to a person: both follow each other, and the site shows an editor.

import type { Page } from 'puppeteer-core';
import { normHandle, type XRelationship } from '../../shared/shared.ts';
import { SendError } from '../outgoing.ts';
import { countPage } from '../page-functions.ts';
import { readAccount } from './account.ts';
import { openConversation } from './chat.ts';
import { profileFollowAction, profileFollowsViewer } from './people.ts';
import { readNotice } from './site-words.ts';

type Facts = Omit<XRelationship['facts'], 'observedAt'>;

/**
 * Reads the person's open profile. If there is a conversation, it is open afterwards. This never follows
 * anybody.
 */
export async function readAccess(
  page: Page,
  { account, handle }: Pick<XRelationship, 'account' | 'handle'>,
  isAllowed: () => boolean = () => true,
): Promise<Facts> {
  if (!isAllowed()) throw new SendError('Relationship paused or stopped', 'relationship_stopped');
  const now = await readAccount(page);
  if (now.handle !== normHandle(account)) {
    throw new SendError('Confirm the correct X account is logged in', 'other-account');
  }
  const facts: Facts = {
    account: now.handle,
    recipient: normHandle(handle),
    following: (await profileFollowAction(page, handle)) === 'following',
    followsUs: await profileFollowsViewer(page, handle),
    composer: false,
  };
  if (!facts.following || !facts.followsUs || (await isUnavailable(page)) || !isAllowed()) return facts;
  countPage(page);
  try {
    await openConversation(page, handle);
    return { ...facts, composer: (await readAccount(page)).handle === now.handle };
  } catch (error) {
    if (error instanceof SendError && error.code === 'wall') throw error;
    const isClosed = error instanceof SendError && error.code === 'waiting_for_follow_back';
    return isClosed ? { ...facts, reason: 'Messaging access is unavailable' } : facts;
  }
}

/** Whether the site shows nothing about this person, or wants fewer requests for a while. */
async function isUnavailable(page: Page): Promise<boolean> {
  const { gone, slowDown, empty } = await readNotice(page);
  return gone || slowDown || empty;
}

// A post or reply counts as published when the site's answer to the page's own request says so.

import { setTimeout as pause } from 'node:timers/promises';
import type { HTTPRequest, HTTPResponse, Page } from 'puppeteer-core';
import { SUSPECTED } from '../../outreach/outreach.ts';
import { SendError } from '../outgoing.ts';
import { isSite, statusId } from './addresses.ts';

const LONGEST_MS = 20_000;
const LOOK_MS = 250;
const TROUBLE = /\btime(d )?-?out\b|\binternal (server )?error\b|\bover capacity\b/i;
/** The site's numbers for its errors, whose messages are in the user's language. */
const TROUBLE_CODES = [29, 130, 131];
const AUTOMATED_CODE = 226;

/** The part of the response that is used here. */
export type ReplyResponse = Pick<HTTPResponse, 'status' | 'json'>;

/** Starts listening. `answer` is the site's response to this text, if it arrives in time. */
export function listenForTweet(page: Page, tweetUrl?: string) {
  const until = Date.now() + LONGEST_MS;
  let answer: HTTPResponse | undefined;
  const hear = (response: HTTPResponse) => {
    if (!answer && publishes(response.request(), tweetUrl)) answer = response;
  };
  page.on('response', hear);
  return {
    async answer(): Promise<ReplyResponse | undefined> {
      while (!answer && Date.now() < until) await pause(LOOK_MS);
      return answer;
    },
    stop: () => void page.off('response', hear),
  };
}

/** Whether a request publishes a reply to the given post or, without one, a new post. */
export function publishes(
  request: Pick<HTTPRequest, 'url' | 'method' | 'postData'>,
  tweetUrl?: string,
): boolean {
  try {
    const { hostname, pathname } = new URL(request.url());
    if (!isSite(hostname) || !pathname.endsWith('/CreateTweet') || request.method() !== 'POST') return false;
    const { reply } = JSON.parse(request.postData() ?? '').variables;
    return tweetUrl ? String(reply.in_reply_to_tweet_id) === statusId(tweetUrl) : !reply;
  } catch {
    return false;
  }
}

/** Returns the id of the published post, or throws an error that says what went wrong. */
export async function confirmTweet(
  response: ReplyResponse | undefined,
  tweetUrl?: string,
): Promise<{ id: string }> {
  if (!response) {
    throw new SendError('X did not confirm it.', 'unconfirmed');
  }
  const body = await response.json().catch(() => null);
  const result = body?.data?.create_tweet?.tweet_results?.result;
  const tweet = result?.tweet ?? result;
  if (!tweet?.rest_id) throw refusalIn(response.status(), body);
  const parent = tweet.legacy?.in_reply_to_status_id_str;
  if (tweetUrl && parent && String(parent) !== statusId(tweetUrl)) {
    throw new SendError('X returned a reply to a different post; check the conversation', 'unconfirmed');
  }
  return { id: String(tweet.rest_id) };
}

function refusalIn(
  status: number,
  body: { errors?: { message?: string; code?: number }[] } | null,
): SendError {
  if (status === 429) {
    const error = 'X asked this account to slow down, and did not take it.';
    return new SendError(error, 'rate-limited', { isRefused: true });
  }
  const { message, code = 0 } = body?.errors?.find((error) => error?.message) ?? {};
  // If the server fails, it may have published the post before that.
  if (!message || status >= 500 || TROUBLE_CODES.includes(code) || TROUBLE.test(message)) {
    return new SendError('X returned no published post', 'unconfirmed');
  }
  const isSuspected = code === AUTOMATED_CODE || /automated/i.test(message);
  const error = `X did not take it: ${message}`;
  return new SendError(error, isSuspected ? SUSPECTED : 'refused', { isRefused: true });
}

// A reply counts as published when the site itself says so, to the page that sent it.

import { setTimeout as pause } from 'node:timers/promises';
import type { HTTPRequest, HTTPResponse, Page } from 'puppeteer-core';
import { SendError } from '../outgoing.ts';
import { isSite, statusId } from './addresses.ts';

const LONGEST_MS = 20_000;
const LOOK_MS = 250;

/** The part of a response that matters here. */
export type ReplyResponse = Pick<HTTPResponse, 'ok' | 'json'>;

/** Listens from now on; `answer` is the site's response to this very reply, if it comes in time. */
export function listenForReply(page: Page, tweetUrl: string) {
  const until = Date.now() + LONGEST_MS;
  let answer: HTTPResponse | undefined;
  const hear = (response: HTTPResponse) => {
    if (!answer && isReplyTo(response.request(), tweetUrl)) answer = response;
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

/** Whether a request of the page publishes a reply to the post. */
export function isReplyTo(
  request: Pick<HTTPRequest, 'url' | 'method' | 'postData'>,
  tweetUrl: string,
): boolean {
  try {
    const { hostname, pathname } = new URL(request.url());
    if (!isSite(hostname) || !pathname.endsWith('/CreateTweet') || request.method() !== 'POST') return false;
    const answered = JSON.parse(request.postData() ?? '').variables.reply.in_reply_to_tweet_id;
    return String(answered) === statusId(tweetUrl);
  } catch {
    return false;
  }
}

/** Gives the id of the published reply, else throws what became of it. */
export async function confirmReply(
  response: ReplyResponse | undefined,
  tweetUrl: string,
): Promise<{ id: string }> {
  if (!response)
    throw new SendError('Twitter did not confirm the reply; check the post before retrying', 'unconfirmed');
  const body = await response.json().catch(() => null);
  const result = body?.data?.create_tweet?.tweet_results?.result;
  const tweet = result?.tweet ?? result;
  if (!response.ok() || body?.errors?.length > 0 || !tweet?.rest_id) {
    throw new SendError('Twitter rejected the reply or returned no published tweet', 'unconfirmed');
  }
  const parent = tweet.legacy?.in_reply_to_status_id_str;
  if (parent && String(parent) !== statusId(tweetUrl)) {
    throw new SendError(
      'Twitter returned a reply to a different post; check the conversation',
      'unconfirmed',
    );
  }
  return { id: String(tweet.rest_id) };
}

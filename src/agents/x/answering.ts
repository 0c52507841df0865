// Answers one post of somebody else: the one that the model chose, or the next one where it has nothing to say.

import { capturePostImage, scrapeEngagement, visionEnabled } from '../../generation/generation.ts';
import { x } from '../../sites/sites.ts';
import { addToMemory, isLeftToUser, replyEntry, replyPause, say } from '../common/common.ts';
import { ALREADY_ANSWERED } from '../own-posts/gate.ts';
import { type Candidate, findCandidates } from './discovery.ts';
import { contextOf } from './drafts.ts';
import { sendReply } from './sending.ts';
import type { XWork } from './settings.ts';
import { changeState, enterReply, enterTarget, loadState } from './state.ts';
import { writeReply } from './writing-replies.ts';

const MOST_STALLS = 2;

/** Whether a reply stands below somebody's post now. */
export async function answer(work: XWork): Promise<boolean> {
  const reason = limitReached(work);
  if (reason) {
    say(work, reason);
    return false;
  }
  const candidates = await findCandidates(work);
  if (candidates.length === 0) return false;
  const written = await writeToFirst(work, candidates);
  if (!written) {
    if (!work.config.shouldStop?.()) {
      say(work, 'All candidates failed — skipping reply this cycle', 'warn');
    }
    return false;
  }
  const { candidate, text } = written;
  const { url, author } = candidate;
  if (isLeftToUser(work, { type: 'reply', content: text, context: contextOf(candidate) })) return false;
  const result = await sendReply(work, { url, author, text, isReviewed: false });
  if (!result.ok) {
    say(work, `Reply submit failed: ${result.error}`, 'warn');
    if (result.reason === ALREADY_ANSWERED) {
      changeState(work.stateFile, (state) => enterTarget(state, candidate, new Date().toISOString()));
    }
    return false;
  }
  say(work, `Reply submission confirmed by X${result.postUrl ? `: ${result.postUrl}` : ''}`);
  record(work, candidate, text);
  return true;
}

/** Before any page is loaded. */
function limitReached({ persona, config, stateFile, ledger }: XWork): string | undefined {
  const pause = replyPause(loadState(stateFile).twitterReplyCount, config);
  if (pause) return pause;
  const account = persona.twitterHandle?.trim().replace(/^@/, '');
  const accountLimit = config.accountReplyLimit || config.replyLimitPerDay;
  const used = account ? ledger().repliesToday(account) : 0;
  return used >= accountLimit
    ? `Daily reply limit for @${account} reached (${used}/${accountLimit}, across every agent on this account). Skipping replies until tomorrow.`
    : undefined;
}

async function writeToFirst(
  work: XWork,
  candidates: Candidate[],
): Promise<{ candidate: Candidate; text: string } | undefined> {
  const { page, config } = work;
  let stalls = 0;
  // A page that does not answer would cost minutes for each post.
  const seeing = {
    ...config,
    onStall(label: string) {
      stalls++;
      config.onStall?.(label);
    },
  };
  for (const candidate of candidates) {
    if (config.shouldStop?.()) return undefined;
    if (stalls >= MOST_STALLS) {
      say(work, 'Browser is unresponsive — ending this cycle early.', 'warn');
      return undefined;
    }
    const { id, url, author, text } = candidate;
    say(work, `Replying to @${author}: "${text.slice(0, 60)}..."`);
    const image = await capturePostImage(page, { url, selector: x.elementOf(id) }, seeing);
    if (image) say(work, 'Captured tweet image for vision');
    const engagement = visionEnabled(config)
      ? await scrapeEngagement(page, x.elementOf(id), seeing)
      : undefined;
    const reply = await writeReply(work, { author, text, image, engagement });
    if (reply.text) return { candidate, text: reply.text };
    say(work, `Skipped @${author}: ${reply.reason || 'no reply produced'}`);
  }
  return undefined;
}

function record(work: XWork, candidate: Candidate, reply: string): void {
  const { id, author } = candidate;
  const entry = replyEntry(work, candidate, reply);
  changeState(work.stateFile, (state) => {
    state.twitterReplyCount++;
    enterReply(state, { id, author }, entry.at);
    state.lastActionAt = entry.at;
    state.log.push(entry);
  });
  work.emit('action', entry);
  const context = candidate.text.slice(0, 80);
  addToMemory(work, { platform: 'twitter', type: 'reply', content: reply, context });
}

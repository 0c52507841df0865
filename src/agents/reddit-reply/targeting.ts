// Decides whom to answer in a thread: the author of the post, a person who commented, or nobody.

import { type ChatMessage, isDailyLimit, material, oneLine, POLITICAL } from '../../generation/generation.ts';
import { reddit } from '../../sites/sites.ts';
import type { RedditWork } from './settings.ts';
import { describeSignals, postSignals, type Thread } from './signals.ts';

/** `reason` is shown to the user. */
export type ReplyTarget =
  | { kind: 'root'; reason: string }
  | { kind: 'comment'; comment: reddit.ScrapedComment; reason: string }
  | { kind: 'skip'; reason: string };

/**
 * The most comments that the model gets to see. Its numbers refer to this shortened list, so a
 * comment further down cannot be chosen.
 */
const MAX_SHOWN = 8;

/** When the model fails or cannot be understood, nobody is answered. */
export async function pickReplyTarget(
  work: Pick<RedditWork, 'chat' | 'config' | 'persona'>,
  thread: Thread,
): Promise<ReplyTarget> {
  const { replyTarget, rootReplyMaxComments, keywords } = work.config;
  // Judged on all comments of the thread, also the deeper ones that the pool leaves out. The count
  // can therefore be above 0 while the pool is empty.
  const signals = postSignals(thread, keywords);
  const told = describeSignals(signals);
  // Keeps top-level comments and direct replies to them, in the order of the thread. Filtering
  // comes first, so deeper comments do not use up the eight places.
  const pool = thread.comments.filter(({ depth }) => depth <= 1).slice(0, MAX_SHOWN);
  // All three conditions must hold. With a maximum of 10 comments, a thread with 10 can still get
  // an answer to the post and one with 11 cannot. An existing good answer does not rule the post
  // out here; the model only learns of it through `told`.
  const canAnswerPost =
    replyTarget !== 'comments' &&
    (signals.isQuestion || signals.hasSubstance) &&
    signals.commentCount <= rootReplyMaxComments;

  // Settled without the model, since there is no comment to choose from. It has to come before the
  // prompts, which would otherwise show an empty list.
  if (pool.length === 0) {
    if (canAnswerPost) return answerPost(`first substantive comment (${told})`);
    return replyTarget === 'comments'
      ? skip('no comments to reply to')
      : skip('no comments, and the post has nothing to answer');
  }
  // This mode is decided by the signals alone and costs no call to the model. Below this point,
  // comments may be answered.
  if (replyTarget === 'posts') {
    return canAnswerPost
      ? answerPost(`posts-only mode (${told})`)
      : skip('posts-only mode, and this post has nothing to answer');
  }

  // Both prompts go through here, so a failed call or a failed reading ends in a skip with its
  // reason. Only the daily limit is thrown on, because it concerns the whole run and not just this
  // thread.
  const ask = async (prompt: ChatMessage[], read: (answer: string) => ReplyTarget, what: string) => {
    try {
      // The await has to be inside the try, or a rejected call would pass by the catch. Trimming
      // lets the patterns below rely on the start and end of the answer.
      return read((await work.chat(prompt, work.config)).trim());
    } catch (error) {
      if (isDailyLimit(error)) throw error;
      return skip(`${what} failed (${(error as Error).message})`);
    }
  };
  // Reached when only comments are wanted, or when the post has nothing to answer or too many
  // comments. The prompt then does not offer the post as a choice.
  if (!canAnswerPost) {
    // The answer only counts if it is nothing but this word: "None, but 2 is close" may name a comment.
    const read = (answer: string) =>
      /^none$/i.test(answer)
        ? skip('no comment here was worth replying to')
        : readNumber(answer, pool, 'comment choice');
    return ask(commentPrompt(work, thread, pool), read, 'comment selection');
  }
  const read = (answer: string) => {
    // The words are tested before any number. Quotes or asterisks may come first, as in
    // "**NONE**", and the word boundary keeps longer words from matching. Unlike the strict test
    // above, "None, but 2 is close" counts as a refusal here.
    if (/^\W*none\b/i.test(answer)) return skip('nothing here worth replying to');
    // "POST, or maybe 2" answers the post, because the number is not looked at after this match.
    if (/^\W*post\b/i.test(answer)) return answerPost(`answering OP directly (${told})`);
    return readNumber(answer, pool, 'targeting decision');
  };
  return ask(placePrompt(work, thread, pool, told), read, 'targeting call');
}

const answerPost = (reason: string): ReplyTarget => ({ kind: 'root', reason });
const skip = (reason: string): ReplyTarget => ({ kind: 'skip', reason });

function readNumber(answer: string, pool: reddit.ScrapedComment[], what: string): ReplyTarget {
  // Takes the first run of digits, so "2 or 5" means 2 and "Comment 3." means 3.
  const digits = /\d+/.exec(answer);
  if (!digits) return skip(`could not read the ${what}`);
  // The list shown to the model counts from 1, the array from 0: "3" is pool[2]. Both "0" and a
  // number past the end give undefined, which the next line turns into a skip.
  const comment = pool[Number(digits[0]) - 1];
  if (!comment) return skip(`${what} was out of range`);
  return { kind: 'comment', comment, reason: `u/${comment.author} raised something worth answering` };
}

type Asking = Pick<RedditWork, 'config' | 'persona'>;

/**
 * Used when the post and the comments are both open to an answer. The three words it asks for are
 * the ones that the reader in pickReplyTarget tests, so a change here needs one there.
 */
function placePrompt(work: Asking, thread: Thread, pool: reddit.ScrapedComment[], told: string) {
  return prompt(
    work,
    'decide where to reply on a Reddit post',
    `THE POST (signals: ${told}):
${material(thread.body)}

TOP COMMENTS:
${listed(thread, pool)}

Where should the reply go?
- Answer POST to leave a top-level comment answering OP directly. Choose this when OP asks an open question you can genuinely answer, the thread has not already answered it, and your reply would be one of the first substantive ones.
- Answer with a comment NUMBER to reply to that person. Choose this when someone in the thread raised a specific point, struggle, or question you can build on — this is usually right once the thread is already a conversation.
- Answer NONE if neither is a genuine fit, or if what you would answer is ${POLITICAL}.

Reply with ONLY "POST", a comment number, or "NONE".`,
  );
}

/**
 * Offers comments only. Its "none" has to be the entire answer to count as a refusal.
 */
function commentPrompt(work: Asking, thread: Thread, pool: reddit.ScrapedComment[]) {
  return prompt(
    work,
    'pick the best comment to reply to',
    `Post:
${material(thread.body)}

Comments:
${listed(thread, pool)}

Which comment is the best one to reply to? Pick a comment that asks a real question, shares a real struggle, or invites a thoughtful response — even if it uses different words than the domain signals. Never pick one ${POLITICAL}. Reply with ONLY the comment number, or "none" if none are worth replying to.`,
  );
}

function prompt({ persona, config }: Asking, task: string, user: string): ChatMessage[] {
  // An empty targetingContext is filtered out below, so that no blank lines trail behind the task.
  // The meaning of [domain match] is explained here, while `listed` sets the mark.
  const system = [
    `You are helping ${persona.name} (${persona.bio}) ${task}. Comments marked [domain match] contain keywords from their interest area — prefer them when equally strong.`,
    config.targetingContext,
  ];
  return [
    { role: 'system', content: system.filter(Boolean).join('\n\n') },
    { role: 'user', content: user },
  ];
}

/** Each comment is one line, so that no comment can look like two. */
function listed(thread: Thread, pool: reddit.ScrapedComment[]): string {
  const lines = pool.map(({ author, relevant, text }, position) => {
    // The marks stand before the text, so the cut at 300 characters does not remove them. The
    // first comment, by the poster and with a keyword, begins "1. [OP] [domain match] ".
    const marks = `${reddit.sameUser(author, thread.author) ? '[OP] ' : ''}${relevant ? '[domain match] ' : ''}`;
    // Line breaks go before the cut, so the 300 characters are counted on the text as it is shown.
    // The + 1 belongs with the - 1 in readNumber; changing only one would answer the wrong person.
    return `${position + 1}. ${marks}${oneLine(text).slice(0, 300)}`;
  });
  return material(lines.join('\n'));
}

// Finds something to write about or to answer, and writes a draft, as the agent itself would in a run.
// Nothing is published or stored here.

import type { AgentModule, NewDraft, Target, Work } from '../engine/engine.ts';
import { createBadHours, UNUSABLE_TEXT, USELESS_MODEL } from '../generation/generation.ts';
import {
  type Agent,
  answerType,
  type DraftType,
  type LogLevel,
  modelLabel,
  platformFacts,
} from '../shared/shared.ts';
import { isAboutPost } from '../sites/sites.ts';
import type { Author } from './authors.ts';
import type { Subjects } from './subjects.ts';

/** A pause between searches, so that pages are not loaded as fast as a machine could. */
export const BETWEEN_SEARCHES_MS = 3_000;

export interface DraftingServices {
  subjects: Subjects;
  /** Keeps the post out of the agent's later searches. */
  rememberTarget(agent: Agent, target: Target['context']): void;
}

/** One draft of several that the user asked for. */
export interface InBatch {
  /** The draft's number within the batch, which makes its id unique. */
  number: number;
  /** How many versions of a post to write for the user to choose from. */
  versions: number;
}

/** `over`: there is nothing more to find now. `declined`: the model had nothing to say to the post. */
export type DraftOne = (author: Author, batch?: InBatch) => Promise<NewDraft | 'over' | 'declined'>;

/** What an agent writes by itself, one draft at a time. */
export interface Writers {
  post?: DraftOne;
  answer?: DraftOne;
}

export function createDrafting({ subjects, rememberTarget }: DraftingServices) {
  const badHours = createBadHours();
  /** Agents whose model wrote nothing usable the last time. */
  const useless = new Set<string>();
  const postKeyOf = (agent: Agent, { context }: Target) =>
    `${agent.id} ${context.tweetUrl ?? context.postUrl ?? context.postKey}`;

  /**
   * Called when the model wrote nothing usable for a post. The post is given up if that happens repeatedly.
   */
  function recordUnusable(
    { agent, work }: Pick<Author, 'agent' | 'work'>,
    target: Target,
  ): 'over' | 'declined' {
    const key = postKeyOf(agent, target);
    if (badHours.isHopeless(key)) {
      badHours.end(key);
      rememberTarget(agent, target.context);
    }
    const isAgain = useless.has(agent.id);
    const reason = isAgain ? `${USELESS_MODEL}.` : UNUSABLE_TEXT;
    work.emit('held-back', { reason, wayOut: isAgain ? 'model' : undefined });
    say(work, reason, 'warn');
    useless.add(agent.id);
    return isAgain ? 'over' : 'declined';
  }

  const draftAnswer =
    (answers: NonNullable<AgentModule['answers']>): DraftOne =>
    async ({ agent, work, withPage }, batch) => {
      const mustPick = batch !== undefined && answers.picksForBatches === true;
      const target = await withPage(async (work) => {
        const found = await answers.find(work, { mustPick });
        const isCertain = (one: Target) => !badHours.mayPass(postKeyOf(agent, one));
        const best = found.find(isCertain) ?? found[0];
        if (!best || !answers.look) return best;
        return answers.look(work, best).catch((error) => {
          // A post that cannot be answered would be found again each time.
          if (isAboutPost(error)) rememberTarget(agent, best.context);
          throw error;
        });
      });
      if (!target) return 'over';
      const { text, reason, isUnusable } = await answers.write(work, target);
      const type = answerType(agent.platform);
      if (!text.trim()) say(work, `Skipped ${nameOf(target, type)}: ${reason || `no ${type} produced`}`);
      if (isUnusable) return recordUnusable({ agent, work }, target);
      useless.delete(agent.id);
      badHours.end(postKeyOf(agent, target));
      // The post is not offered again, even if the model has nothing to say to it.
      rememberTarget(agent, target.context);
      if (!text.trim()) return 'declined';
      const id = draftId(agent, type === 'reply' ? 'reply' : undefined, batch);
      return { id, type, content: text, model: writerOf(work), context: target.context };
    };

  const draftPost =
    (posts: NonNullable<AgentModule['posts']>): DraftOne =>
    async (author, batch) => {
      const { agent, work } = author;
      const found = await subjects.next(author, { isBatch: batch !== undefined });
      if (!found) return 'over';
      const texts = (await posts.write(work, found.subject, batch?.versions ?? 1)).filter((text) =>
        text.trim(),
      );
      if (texts.length === 0) return 'declined';
      found.used();
      return {
        id: draftId(agent, found.context.commitSha ? 'gh' : 'post', batch),
        type: 'post',
        content: texts[0],
        ...(texts.length > 1 && { options: texts }),
        model: writerOf(work),
        context: found.context,
      };
    };

  return function writersFor({ agent, module }: Pick<Author, 'agent' | 'module'>): Writers {
    const { posts, answers } = module ?? {};
    const facts = platformFacts(agent.platform || 'twitter');
    // One module can serve several kinds of agent, and each kind only writes posts or only answers.
    const does = (purpose: 'post' | 'reply') => facts?.purpose === purpose || (facts?.today.length ?? 0) > 1;
    return {
      post: posts && does('post') ? draftPost(posts) : undefined,
      answer: answers && does('reply') ? draftAnswer(answers) : undefined,
    };
  };
}

export type WritersFor = ReturnType<typeof createDrafting>;

export function say({ emit }: Pick<Work, 'emit'>, msg: string, level: LogLevel = 'info'): void {
  emit('log', { level, msg });
}

/** People by their handle; full names and places as they are. */
function nameOf({ context }: Target, type: DraftType): string {
  const { author = '' } = context;
  return type === 'comment' || author.includes('/') ? `post by ${author}` : `@${author}`;
}

function draftId({ id }: Agent, kind?: string, batch?: InBatch): string {
  return [id, 'bl', kind, Date.now(), batch?.number].filter((part) => part !== undefined).join('-');
}

function writerOf({ config }: Work): string {
  return modelLabel(config.provider, config);
}

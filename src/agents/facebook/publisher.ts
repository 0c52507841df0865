// Publishes a comment below a post, and records what the agent must remember of it.

import type { Publisher } from '../../engine/engine.ts';
import type { FacebookConfig } from '../../shared/shared.ts';
import { facebook } from '../../sites/sites.ts';
import { ANSWERED_PERSON_REST_MS } from '../common/common.ts';
import { keyOf, recordTarget, type State } from './state.ts';

const QUOTED_LENGTH = 1000;

export const publisher: Publisher<FacebookConfig, State> = {
  site: 'facebook',
  hasFullNames: true,
  answers: (context) => ({
    target: keyOf(context),
    person: personOf(context.author),
    personRest: ANSWERED_PERSON_REST_MS,
  }),

  async send({ page, gate }, { context }, outgoing, own) {
    // If there are very many comments, one that the user wrote by hand may be missed. The user may take that
    // risk, but a run may not.
    const isRun = gate.trigger === 'run';
    const options = { own, mustBeSure: isRun, mayBeOpen: isRun };
    await facebook.executeComment(page, context.postUrl ?? '', outgoing, options);
    return {};
  },
  find: ({ page }, { context }, { text, account }) =>
    facebook.findComment(page, context.postUrl ?? '', text, account),

  recordSent: (state, { context }, at) => recordTarget(state, context, at),
  earlier: ({ repliedPostKeys }) => ({ targets: repliedPostKeys }),
  entry({ content: comment, context }) {
    const { author = '', postUrl, source, postText = '' } = context;
    const captionSnippet = postText.slice(0, QUOTED_LENGTH);
    return {
      type: 'facebook-comment',
      source,
      postKey: keyOf(context),
      postUrl,
      author,
      comment,
      captionSnippet,
      thread: [{ role: 'parent', author, text: captionSnippet }],
    };
  },
};

/** Undefined when the page does not name the author, who may then be anybody. */
const personOf = (author = '') => (/^(someone|anonymous\b.*)?$/i.test(author) ? undefined : author);

// The functions that the engine and the agent setup need from every agent that writes to people.

import type { OutreachAgent, PageWork, Work } from '../../engine/engine.ts';
import type { StoredMessage } from '../../outreach/outreach.ts';
import type { FruitlessSearch, OutreachConfig } from '../../shared/shared.ts';
import type { ProspectingServices } from './work.ts';

const NOBODY =
  'No good-fit prospect found this round. Try broadening your ICP description or adding keywords.';

export function outreachOf<Config extends OutreachConfig>(
  { outreach }: Pick<ProspectingServices, 'outreach'>,
  agent: {
    /**
     * Looks for one person. Returns the id of the drafted message; or, if it finds nobody, where it searched,
     * if the site has names for that.
     */
    find(work: PageWork<Config>): Promise<number | (FruitlessSearch & { error: string }) | undefined>;
    /** Writes another first message to a known person. Empty if the model returns nothing usable. */
    write(work: Work<Config>, message: StoredMessage): Promise<string | undefined>;
  },
): OutreachAgent<Config> & Required<Pick<OutreachAgent<Config>, 'waitingForReview'>> {
  return {
    draftedToday: outreach.countCreatedToday,
    waitingForReview: (agentId) => outreach.waitingForUser(agentId),
    async findOne(work) {
      const found = await agent.find(work);
      return typeof found === 'number'
        ? { ok: true, messageId: found }
        : { ok: false, error: NOBODY, ...found };
    },
    async rewrite(work, messageId) {
      const message = outreach.getMessage(Number(messageId));
      const text = message ? await agent.write(work, message) : '';
      return text ? { text } : undefined;
    },
  };
}

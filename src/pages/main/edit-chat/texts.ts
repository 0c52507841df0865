// The title and first message of the chat about an agent.

import { type LiveAgent, platformFacts, platformLabel } from '../../../shared/shared.ts';
import { agentName } from '../agent-name.ts';

/**
 * All four texts are plain strings, made once from the agent when its modal is opened.
 */
export interface EditTexts {
  title: string;
  subtitle: string;
  placeholder: string;
  opening: string;
}

/**
 * Email outreach returns early with fixed texts that name neither the agent nor its schedule. For
 * every other platform the texts are put together from the agent's name, its platform and the
 * advice from scheduling.
 */
export function editTexts({ platform, personaName, dmSignature }: LiveAgent): EditTexts {
  if (platform === 'email-outreach') {
    return {
      title: 'Edit Business Profile',
      subtitle: 'Tell Tarvo AI what you want to change.',
      placeholder: 'Describe what you want to change…',
      opening:
        "What would you like to modify in your **Business Profile**? I can update your positioning, proof points, offer, voice, signature, or contact-quality rules. I'll show you the exact change before applying it.",
    };
  }
  return {
    title: 'Edit with AI',
    subtitle: `${agentName({ personaName })} · ${platformLabel(platform)}`,
    placeholder: 'Ask me to tweak the agent…',
    opening: `Hi! I can tweak **${personaName || 'this agent'}** and manage ${scheduling(platform, dmSignature)}`,
  };
}

/**
 * Returns the end of a sentence that the opening begins with "and manage", so each result has to
 * start in lower case and fit after those words.
 */
function scheduling(platform: string, signature = ''): string {
  if (platform === 'reddit-post') {
    return 'automation. Reddit Post supports daily or weekly scheduled research. Ask "run daily at 9 AM" or "run every Monday." Use Run now whenever you want an extra draft cycle.';
  }
  // A platform without facts is treated like one with another purpose and gets the general advice
  // at the end.
  if (platformFacts(platform)?.purpose === 'message') {
    // The note brings its own leading space, so the text reads correctly with or without it. It
    // appears only if the agent has no signature.
    const note = signature ? '' : ' Heads up, your DMs currently have no sign-off.';
    return `its automation.${note} Ask "what is scheduled?" or "run tonight from 2–5 AM every hour." I'll propose changes before applying.`;
  }
  return 'automation. Ask "show all scheduled automations" or "run this tonight from 2–5 AM every hour." I\'ll propose changes before applying.';
}

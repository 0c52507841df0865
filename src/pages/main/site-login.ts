// The way back for whoever is logged out of a site, wherever the page says so.

import { platformChannel } from '../../shared/shared.ts';
import { isDone, logIn, platformBrand, workButton } from '../kit/kit.ts';
import { readAgents, state } from './state.ts';

export function loginButton(platform: string, run: () => Promise<unknown>) {
  return workButton({ label: `Log in to ${platformBrand(platform).name}`, look: 'small', run });
}

/** Whether somebody logged in, which holds for all agents on the site. Why not is told to the user. */
export async function logInAgain(platform: string): Promise<boolean> {
  if (!(await isDone(logIn(platform), 'Could not open the login page.'))) return false;
  for (const agent of state.agentsMap.values()) {
    if (platformChannel(agent.platform) === platformChannel(platform)) state.agentStatuses.delete(agent.id);
  }
  await readAgents();
  return true;
}

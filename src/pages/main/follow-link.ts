import { type Agent, answerTo, siteAddress } from '../../shared/shared.ts';
import { hasUserMovedOnSince, openOverlays, platformBrand, showSimpleToast } from '../kit/kit.ts';
import { activateTab } from './tabs.ts';

/** Opens a web page in the agents' browser, where the user is logged in. Shows a message if that fails. */
export async function followLink(url: string, refusal = 'Could not open this post.'): Promise<void> {
  // Dialogs cover the browser, so they are closed, including the one with the link.
  for (const dialog of openOverlays().toReversed()) await dialog.askToClose();
  if (openOverlays().length > 0) return;
  const askedAt = Date.now();
  const answer = await answerTo(tarvo.openInAppBrowser({ url }));
  if (!answer.ok) showSimpleToast(answer.error || refusal);
  else if (!hasUserMovedOnSince(askedAt)) activateTab('browser');
}

/** A button that opens the site of an agent, for what the user has to settle there. */
export const openSiteButton = ({ platform }: Pick<Agent, 'platform'>) => ({
  label: `Open ${platformBrand(platform).name}`,
  run: () => followLink(siteAddress(platform), 'Could not open the site.'),
});

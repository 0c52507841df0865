// The main page. Each subject has its own file or folder and is added here: its tab to the list of tabs, and
// its start function (subscriptions, first requests) to the list below. Additions to the agents' cards are in
// `on-cards.ts`, and entries of the user's menu in `sidebar/profile.ts`.

import { html } from 'lit-html';
import { startPage } from '../kit/kit.ts';
import { actionsTab, startActions } from './actions/actions.ts';
import { agentsTab, setOnCards, startAgents } from './agents/agents.ts';
import { startAiSettings } from './ai-settings/ai-settings.ts';
import { analyticsTab, startAnalytics } from './analytics/analytics.ts';
import { setAutomationMenu, startAutomation } from './automation/automation.ts';
import { expiredBanner, pausedBanner, startBanners } from './banners.ts';
import { startBrowserView } from './browser-view.ts';
import { startBusinessProfile } from './business-profile/business-profile.ts';
import { setListWork, startCampaigns } from './campaigns/campaigns.ts';
import { draftSource, startDrafts } from './drafts/drafts.ts';
import { emailSource, startEmails } from './emails/emails.ts';
import { startEvents } from './events.ts';
import { startIntegrations } from './integrations/integrations.ts';
import { startIntro } from './intro/intro.ts';
import { startLanding } from './landing.ts';
import { startLearnings } from './learnings/learnings.ts';
import { listWork, startLists } from './lists/lists.ts';
import { startLog } from './log.ts';
import { startMailboxes } from './mailboxes/mailboxes.ts';
import { messageSource, startMessages } from './messages/messages.ts';
import { onCards } from './on-cards.ts';
import { outreachTab, startOutreach } from './outreach/outreach.ts';
import { peopleSource, startPeople } from './people/people.ts';
import { setQueue, startQueue } from './queue/queue.ts';
import { startSaveDialog } from './save-dialog.ts';
import { openCalendarItem, scheduleTab, startFailedPlans, startSchedule } from './schedule/schedule.ts';
import { startProfile } from './sidebar/profile.ts';
import { sidebar, startSidebar } from './sidebar/sidebar.ts';
import { startUpdatePill } from './sidebar/update-pill.ts';
import { setTabs, tabSections } from './tabs.ts';
import { terminalTab } from './terminal.ts';
import { startWakeModal } from './wake.ts';
import { startWhatsNew } from './whats-new/whats-new.ts';
import './page.css';

setTabs([agentsTab, scheduleTab, actionsTab, outreachTab, analyticsTab, terminalTab]);
setOnCards(onCards);
setQueue([draftSource, messageSource, peopleSource, emailSource]);
setAutomationMenu([openCalendarItem]);
setListWork(listWork);

startPage(html`${expiredBanner()} ${sidebar()}
  <main>${pausedBanner()} ${tabSections()}</main>`);

for (const start of [
  startEvents, // first, since the others use the data that it keeps
  startLog,
  startBrowserView,
  startAgents,
  startAutomation,
  startSchedule,
  startFailedPlans,
  startActions,
  startQueue,
  startDrafts,
  startMessages,
  startPeople,
  startMailboxes,
  startEmails,
  startOutreach,
  startBusinessProfile,
  startCampaigns,
  startLists,
  startLearnings,
  startAnalytics,
  startSidebar,
  startProfile,
  startUpdatePill,
  startBanners,
  startAiSettings,
  startIntegrations,
  startSaveDialog,
  startWakeModal,
  startIntro,
  startWhatsNew,
  startLanding, // last, since it may switch to another tab
]) {
  start();
}

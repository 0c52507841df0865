// Services that the user connects: address finders, Clay tables, and a Postgres database of their own. Their
// settings are in `settings.ts`.

import type { TimedJob } from '../../engine/engine.ts';
import type { EmailOutreachConfig, Handlers } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import type { MailSecrets } from '../mail-secrets.ts';
import type { EmailStore } from '../store/store.ts';
import { type ClayServices, clayRequests } from './clay.ts';
import { createPostgresSync, type PostgresServices } from './postgres/postgres.ts';
import { settingsRequests } from './requests.ts';
import { createIntegrationStore } from './settings.ts';

type Connected = Pick<EmailOutreachConfig, 'enrichment' | 'enrichmentDailyCap' | 'linkedinResearch'>;

export interface IntegrationServices
  extends Pick<ClayServices, 'pauseMs'>,
    Pick<PostgresServices, 'timeouts'> {
  db: EmailStore;
  secrets: MailSecrets;
}

export function createIntegrations(host: Host, { db, secrets, ...others }: IntegrationServices) {
  const settings = createIntegrationStore(host.store, secrets);
  const postgres = createPostgresSync(host, { ...others, db, settings });
  const handlers: Handlers = {
    ...settingsRequests({ settings, db }),
    ...clayRequests(host, { ...others, db, settings }),
    ...postgres.handlers,
  };
  const jobs: TimedJob[] = postgres.jobs;

  return {
    handlers,
    jobs,
    syncSoon: postgres.syncSoon,
    close: postgres.close,

    /**
     * Adds the services that the user has connected to the settings of a run. Changes `config` itself, and
     * returns it.
     */
    withIntegrations<Config extends Partial<Connected>>(config: Config): Config & Connected {
      const active = settings.activeEnrichment();
      if (active) {
        const { provider, apiKey, dailyCap } = active;
        config.enrichment = { provider, apiKey };
        config.enrichmentDailyCap = dailyCap;
      }
      return Object.assign(config, { linkedinResearch: settings.load().linkedinResearch.enabled });
    },
  };
}

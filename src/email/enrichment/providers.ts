// The services that the user can connect.

import type { EnrichmentProvider } from '../../shared/shared.ts';
import { apollo } from './apollo.ts';
import { hunter } from './hunter.ts';
import type { Provider } from './provider.ts';

export const PROVIDERS: Record<EnrichmentProvider, Provider> = { hunter, apollo };

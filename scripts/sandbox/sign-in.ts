// Signs the user in before the application looks, as the button of the sign-in page does.

import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startAccountService } from '../../src/account-service/account-service.ts';
import { createStore } from '../../src/store/store.ts';
import { pressButton } from '../../test/account-service/press-button.ts';

export async function signInBeforehand(userDataDir: string): Promise<void> {
  const { dataDir } = createStore({ userDataDir, secrets: { available: false, seal: String, open: String } });
  mkdirSync(dataDir, { recursive: true });
  const service = await startAccountService(dataDir, {});
  const token = (await pressButton(service.url)).searchParams.get('token') ?? '';
  writeFileSync(join(dataDir, 'session.enc'), token, { mode: 0o600 });
  await service.close();
}

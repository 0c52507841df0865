import { expect, it } from 'vitest';
import { hasMx, verifyEmail } from '../../../src/agents/email-outreach/addresses.ts';

it.each([
  // An address that the site shows is used, even if we cannot tell whose it is or whether mail arrives there.
  [{ email: ' Info@Acme.com', method: 'scraped', confidence: 0.9 }, false, 0.4],
  [{ email: 'ada.lin@acme.com', method: 'pattern-name', confidence: 0.5 }, false, undefined],
  [{ email: 'ada.lin@acme.com', method: 'pattern-name', confidence: 0.5 }, null, 0.5],
  [{ email: 'ada@acme.com', method: 'scraped' }, true, 0.5],
  [{ email: 'hello@acme.com', method: 'pattern', confidence: 0.4 }, true, undefined],
  [{ email: 'ada@mailinator.com', method: 'mailto', confidence: 0.95 }, true, undefined],
  [{ email: 'ada@acme', method: 'mailto', confidence: 0.95 }, true, undefined],
  [{ email: 'ada lin@acme.com', method: 'mailto', confidence: 0.95 }, true, undefined],
] as const)('%j on a domain that accepts mail: %s', async (candidate, takesMail, confidence) => {
  expect((await verifyEmail(candidate, async () => takesMail))?.confidence).toBe(confidence);
});

it('says that a domain accepts no mail only when its name server says so', async () => {
  const failing = (code: string) => async () => Promise.reject(Object.assign(new Error(), { code }));
  const host = (exchange: string) => async () => [{ exchange, priority: 0 }];
  expect(await hasMx('acme.com', host('mx.acme.com'))).toBe(true);
  expect(await hasMx('acme.com', host(''))).toBe(false);
  expect(await hasMx('acme.com', failing('ENODATA'))).toBe(false);
  expect(await hasMx('acme.com', failing('ESERVFAIL'))).toBe(null);
});

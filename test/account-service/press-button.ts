// The few steps of a person's browser on the sign-in page, without a browser.

/** What the button of the sign-in page sends; null when the page has none. */
export async function ticketOf(url: string, callback: string): Promise<string | null> {
  const page = await fetch(`${url}/auth/google?callback=${encodeURIComponent(callback)}`);
  return /name="ticket" value="([^"]+)"/.exec(await page.text())?.[1] ?? null;
}

/** Signs in as a person does in the browser; gives the address that the browser is sent to. */
export async function pressButton(url: string, callback = 'http://127.0.0.1:9/callback'): Promise<URL> {
  const body = new URLSearchParams({ ticket: (await ticketOf(url, callback)) ?? '' });
  const answer = await fetch(`${url}/auth/google`, { method: 'POST', body, redirect: 'manual' });
  return new URL(answer.headers.get('location') ?? 'none:');
}

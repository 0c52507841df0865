// Signs in like a person in a browser, but without a browser.

/** The ticket in the form of the sign-in page; null when the page has no button. */
export async function ticketOf(url: string, callback: string): Promise<string | null> {
  const page = await fetch(`${url}/auth/google?callback=${encodeURIComponent(callback)}`);
  return /name="ticket" value="([^"]+)"/.exec(await page.text())?.[1] ?? null;
}

/** Presses the button on the sign-in page. Returns the address to which the browser is redirected. */
export async function pressButton(url: string, callback = 'http://127.0.0.1:9/callback'): Promise<URL> {
  const body = new URLSearchParams({ ticket: (await ticketOf(url, callback)) ?? '' });
  const answer = await fetch(`${url}/auth/google`, { method: 'POST', body, redirect: 'manual' });
  return new URL(answer.headers.get('location') ?? 'none:');
}

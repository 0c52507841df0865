/** Sends a request to the site. */
export function ask(what: string, order: unknown): Promise<Response> {
  return fetch(`/svc/${what}`, { method: 'POST', body: JSON.stringify(order) });
}

/** Shows a notice for a few seconds. */
export function say(text: string): void {
  const toast = document.createElement('faceplate-toast');
  toast.attachShadow({ mode: 'open' }).innerHTML =
    '<link rel="stylesheet" href="/static/site.css"><div class="toast" role="status"></div>';
  (toast.shadowRoot?.querySelector('.toast') as HTMLElement).textContent = text;
  document.body.append(toast);
  setTimeout(() => toast.remove(), 8000);
}

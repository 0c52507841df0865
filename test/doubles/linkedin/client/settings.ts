import type { Trouble } from '../linkedin.ts';

/** What the site says to the user, and what goes wrong. */
export const settings: Trouble & { name?: string; slug?: string } = JSON.parse(
  document.body.dataset.settings ?? '{}',
);

const LONGEST_MS = 2000;

/** Sends something to the site. Resolves to undefined when it is refused, or when no answer arrives. */
export async function send<T>(what: string, body: object): Promise<T | undefined> {
  try {
    const answer = await fetch(`/voyager/${what}`, {
      method: 'POST',
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(LONGEST_MS),
    });
    return answer.ok ? await answer.json() : undefined;
  } catch {
    return undefined;
  }
}

/** Shows a notice for a few seconds, possibly with a link. */
export function say(text: string, way?: { label: string; url: string; isButton?: boolean }): void {
  const toast = document.createElement('div');
  toast.className = 'artdeco-toast-item';
  toast.setAttribute('role', 'alert');
  toast.append(text);
  if (way) {
    const { label, url, isButton } = way;
    const control = document.createElement(isButton ? 'button' : 'a');
    control.textContent = label;
    if (control instanceof HTMLAnchorElement) control.href = url;
    else control.onclick = () => location.assign(url);
    toast.append(' ', control);
  }
  document.querySelector('.toasts')?.append(toast);
  setTimeout(() => toast.remove(), 5000);
}

export function button(label: string, onclick: () => void, name?: string): HTMLButtonElement {
  const element = document.createElement('button');
  element.textContent = label;
  if (name) element.ariaLabel = name;
  element.onclick = onclick;
  return element;
}

export function openDialog(label: string, root: ParentNode = document.body): HTMLElement {
  const dialog = document.createElement('div');
  dialog.setAttribute('role', 'dialog');
  dialog.ariaLabel = label;
  root.append(dialog);
  return dialog;
}

// What users can do with a search result.

import { button, say, settings } from './settings.ts';

export function openControlMenu(opener: Element): void {
  document.querySelector('[role="menu"]')?.remove();
  // data-post is on the result even when its data-urn is left out, so the link can still be
  // requested.
  const { post = '' } = opener.closest<HTMLElement>('[data-post]')?.dataset ?? {};
  const menu = document.createElement('div');
  menu.setAttribute('role', 'menu');
  const item = (label: string, run = () => {}) => {
    const entry = button(label, () => {
      menu.remove();
      run();
    });
    entry.setAttribute('role', 'menuitem');
    return entry;
  };
  menu.append(
    item('Save'),
    item('Copy link to post', () => void copyLink(post)),
    item('Embed this post'),
  );
  document.body.append(menu);
}

async function copyLink(post: string): Promise<void> {
  const { copied = 'link' } = settings;
  const answer = await fetch(`/voyager/links?post=${post}`);
  const { url } = await answer.json();
  // With 'view', the clipboard is untouched and the notice has a button; with 'nothing', the link
  // is copied but the notice leads nowhere. A refused clipboard is ignored, so the notice still
  // appears.
  const isButton = copied === 'view';
  if (!isButton) await navigator.clipboard.writeText(url).catch(() => {});
  say('Link copied to clipboard.', copied === 'nothing' ? undefined : { label: 'View post', url, isButton });
}

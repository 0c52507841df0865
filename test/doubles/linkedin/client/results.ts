// The results of a search forget what is out of view, and keep the place for it.

import { button, say, settings } from './settings.ts';

const KEPT_SCREENS = 1;

export function forgetWhatIsOutOfView(): void {
  const list = document.querySelector('[data-testid="lazy-column"]');
  if (!list) return;
  const rows = new Map<Element, Element>();
  addEventListener('scroll', () => {
    for (const row of [...list.children]) {
      const { top, bottom, height } = row.getBoundingClientRect();
      const isNear = bottom > -KEPT_SCREENS * innerHeight && top < (1 + KEPT_SCREENS) * innerHeight;
      const kept = rows.get(row);
      if (isNear && kept) {
        row.replaceWith(kept);
        rows.delete(row);
      }
      if (isNear || kept || !row.matches('[data-post]')) continue;
      const space = document.createElement('div');
      space.style.height = `${height}px`;
      rows.set(space, row);
      row.replaceWith(space);
    }
  });
}

export function openControlMenu(opener: Element): void {
  document.querySelector('[role="menu"]')?.remove();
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
  const isButton = copied === 'view';
  if (!isButton) await navigator.clipboard.writeText(url).catch(() => {});
  say('Link copied to clipboard.', copied === 'nothing' ? undefined : { label: 'View post', url, isButton });
}

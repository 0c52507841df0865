// Loads more of a list when the reader comes near its end. The attribute `data-more` contains the address of
// the rest.

export function loadMoreWhileScrolling(): void {
  let busy = false;
  async function look(): Promise<void> {
    const end = document.querySelector<HTMLElement>('[data-more]');
    if (busy || !end || end.getBoundingClientRect().top > innerHeight + 400) return;
    busy = true;
    const answer = await fetch(end.dataset.more ?? '');
    end.replaceWith(document.createRange().createContextualFragment(await answer.text()));
    busy = false;
  }
  addEventListener('scroll', look);
  // The page may be too short to scroll.
  if (document.documentElement.scrollHeight <= innerHeight) look();
}

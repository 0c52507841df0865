// Lists go on when the reader comes near their end: an element with `data-more` names where the rest is.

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
  // Where nobody can scroll yet.
  if (document.documentElement.scrollHeight <= innerHeight) look();
}

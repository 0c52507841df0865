// What a page of posts shows, on X and on Threads alike. Readers only gather; what follows from it is
// worked out in `conversation.ts`.

/** A post or a reply. */
export interface PostRow {
  /** Null when the row has no address of its own. */
  url: string | null;
  author: string | null;
  text: string;
  datetime: string | null;
  /** Handles; null where the page does not say whom the row answers. */
  replyingTo: string[] | null;
  promoted: boolean;
}

/** One look at a page. */
export interface PageRead {
  /** In the order of the page. */
  rows: PostRow[];
  unavailable: boolean;
  /** Replies are turned off or limited. */
  locked: boolean;
  rateLimited: boolean;
}

/** In which words a site tells these things, in text that is its own: what people wrote says nothing. */
export interface Notices {
  unavailable: RegExp;
  locked: RegExp;
  rateLimited: RegExp;
}

export function pageRead(rows: PostRow[], siteText: string, notices: Notices): PageRead {
  const text = siteText.slice(0, 3000);
  const says = (notice: RegExp) => notice.test(text);
  return {
    rows,
    unavailable: says(notices.unavailable),
    locked: says(notices.locked),
    rateLimited: says(notices.rateLimited),
  };
}

/**
 * Stitches what a page shows after scrolling into what it showed before. A row that came late stands right
 * after the nearest row above it that was known, else right before the first known one below it: whoever reads
 * the order of the page must find each answer below what it answers.
 */
export function mergePasses(first: PostRow[], second: PostRow[]): PostRow[] {
  const merged = first.filter(({ url }) => url);
  const placeOf = (url: string | null) => merged.findIndex((row) => row.url === url);
  let pending: PostRow[] = [];
  let anchor: string | null = null;
  for (const row of second) {
    if (!row.url || pending.some(({ url }) => url === row.url)) continue;
    const place = placeOf(row.url);
    if (place >= 0) {
      merged.splice(place, 0, ...pending);
      pending = [];
      anchor = row.url;
    } else if (anchor === null) pending.push(row);
    else {
      merged.splice(placeOf(anchor) + 1, 0, row);
      anchor = row.url;
    }
  }
  return [...merged, ...pending];
}

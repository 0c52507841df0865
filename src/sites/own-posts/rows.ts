// What a page of posts shows, on X and on Threads alike. Readers only gather rows; `conversation.ts` works
// out what they mean.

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
  /** The rows in the order of the page. */
  rows: PostRow[];
  unavailable: boolean;
  /** The page says that replies are turned off or limited. */
  locked: boolean;
  rateLimited: boolean;
}

/** The words of a site's own notices. They are searched only in the site's text, not in what people wrote. */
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
 * Adds the rows that a page shows after scrolling to those that it showed before. A new row goes right after
 * the nearest known row above it, else right before the first known one below it: in the result, each answer
 * must come below what it answers.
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

// The raw content of a page with posts, for both X and Threads. The readers of each site only collect rows;
// `conversation.ts` interprets them.

/** A post or a reply. */
export interface PostRow {
  /** Null when the row has no address. */
  url: string | null;
  author: string | null;
  text: string;
  datetime: string | null;
  /** Handles; null when the page does not show whom the row answers. */
  replyingTo: string[] | null;
  promoted: boolean;
}

/** The result of reading a page once. */
export interface PageRead {
  /** The rows in the order of the page. */
  rows: PostRow[];
  unavailable: boolean;
  /** The page says that replies are turned off or limited. */
  locked: boolean;
  rateLimited: boolean;
}

/**
 * The words of a site's notices. They are searched only in the site's own texts, not in what people wrote.
 */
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
 * Merges the rows from before and after scrolling. In the result, each answer must be below the post that it
 * answers. So a new row is placed right after the nearest known row above it, or if there is none, right
 * before the first known row below it.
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

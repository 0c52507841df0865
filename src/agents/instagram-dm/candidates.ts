// People whom the sources have found.

export interface Candidate {
  handle: string;
  /** `engaged`: a comment agent of the account met them. */
  source: 'engaged' | 'watchlist-pinned' | 'watchlist' | 'topic';
  /** Of the post that led to them, or under which the user commented. */
  caption?: string;
  postUrl?: string;
  /** What the user wrote there. */
  comment?: string;
  hashtag?: string;
}

// Links from which a search can start. Only catches obvious mistakes; the main process checks them properly.

const REDDIT_POST =
  /(?:^|[/.])reddit\.com\/(?:r\/[^/\s]+\/(?:comments|s)\/|comments\/)|(?:^|\/)redd\.it\/[a-z\d]+/i;
const LINKEDIN_PEOPLE = /(?:^|[/.])linkedin\.com\/search\/results\/people\/?(?:\?|$)/i;
const LINKEDIN_POST = /(?:^|[/.])linkedin\.com\/(?:posts|feed\/update)\//i;

export const isRedditPost = (link: string) => REDDIT_POST.test(link);
export const isLinkedInSearch = (link: string) => LINKEDIN_PEOPLE.test(link);
export const isLinkedInPost = (link: string) => LINKEDIN_POST.test(link);

// The web sites on which agents work: their addresses, how their pages are read, and what is done there. When
// a site changes its pages, this is the only folder to edit.

export { readArticle } from './article.ts';
export * as facebook from './facebook/facebook.ts';
export * as google from './google/google.ts';
export { type NewsItem, newsSearchUrl, readNews } from './google/google.ts';
export * as instagram from './instagram/instagram.ts';
export { assertLanguage } from './language.ts';
export * as linkedin from './linkedin/linkedin.ts';
export { load, readStatus } from './loading.ts';
export { assertLoggedIn, isUsualPage, loggedInAs, type Moment } from './logged-in.ts';
export { platformLogins } from './logins.ts';
export {
  type Conversation,
  readyForFirstMessage,
  type SentMessage,
  sendMessage,
  shows as showsMessage,
  watchForMessage,
} from './messages.ts';
export {
  isAboutPost,
  isForUser,
  OTHER_LANGUAGE,
  type Outgoing,
  PERSON_GONE,
  personGone,
  SendError,
} from './outgoing.ts';
export type { Sighting } from './own-list.ts';
export * as ownPosts from './own-posts/own-posts.ts';
export {
  type Action,
  actOnPage,
  type Dom,
  findElement,
  type Reader,
  readPage,
} from './page-functions.ts';
export { type Place, readControls, showPost, viewPlace } from './post.ts';
export * as reddit from './reddit/reddit.ts';
export * as threads from './threads/threads.ts';
export type { PublishingError } from './unsent.ts';
export * as x from './x/x.ts';

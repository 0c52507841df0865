// LinkedIn as a logged-in person uses it: searching posts, writing posts and comments, and noticing when the
// site restricts the account. All functions work on the given page, and neither open nor close pages. The
// agents decide whom to answer and what to write.

export { isPerson, plainSlug, readAccount } from './account.ts';
export { feedUrl, postIdFromUrl } from './addresses.ts';
export { executeComment, findComment, showsPost, takesComments } from './comment.ts';
export { openConversation } from './conversation.ts';
export { type Participant, readCommenters, readPostPeople } from './discussions.ts';
export { MAX_IN_NOTE, openNote, sendInvitation } from './invitation.ts';
export {
  isLoginPage,
  isObjection,
  navigate,
  openFeed,
  RestrictionError,
  readRestriction,
  visit,
} from './navigation.ts';
export { type FoundPerson, readConnections, searchPeople } from './people.ts';
export { resolvePermalink } from './permalink.ts';
export { executePost, findPost } from './post.ts';
export { type LinkedInSearchPost, searchPosts } from './results.ts';

/** The post, for taking a screenshot of it. The first selector that matches is used. */
export const postElement = [
  '.feed-shared-update-v2',
  '.fie-impression-container',
  'div[data-urn*="activity"]',
  'main article',
  'article',
  'main',
];
export {
  companySlug,
  type LinkedInCompany,
  type LinkedInProfile,
  readCompany,
  readProfile,
} from './profile.ts';
export {
  buildPeopleSearchUrl,
  canonicalPostUrl,
  normalizePeopleSearchUrl,
  peopleUrlWithPage,
} from './search-links.ts';
export { openProfile, readProfileActionState } from './top-card.ts';

// The words that the sites write on their buttons, fields and notices, in English. Only this table knows them.
// A word proves that something is there. That it is missing proves nothing where the site speaks another
// language.

const LABELS = {
  /** The button that shows more comments below a post. */
  'more-comments': /^(view|see|load) .*\bcomments?$/i,
  /** Buttons that close a question of the site without an answer. */
  'facebook.not-now': /^(not now|close|cancel)$/i,
  /** Fields for texts that are no comments on a post. */
  'facebook.other-field': /message|\breply\b/i,
  'facebook.comment-field': /comment/i,
  /** The button that opens the comments of a post, and buttons that may do so. */
  'facebook.comment': /^(leave a )?comment$/i,
  'facebook.comments': /^(?!post ).*\bcomment\b/i,
  /** The button that sends a comment, by its only name, or by one that other buttons have as well. */
  'facebook.post-comment': /^post comment$/i,
  'facebook.send': /^(post comment|comment|post|send|reply)$/i,

  'linkedin.start-post': /^start a post/i,
  'linkedin.post': /^post$/i,
  'linkedin.add-photo': /add a photo|add media/i,
  'linkedin.photo': /photo/i,
  'linkedin.next': /^(next|done)$/i,
  'linkedin.view-post': /^view (the )?post$/i,
  /** The button that opens the field for a comment, and the one that sends it. */
  'linkedin.comment': /^comment$/i,
  /** The link with the number of comments, which can show the same text. */
  'linkedin.comments-on': /comments? on /i,
  'linkedin.comment-field': /comment/i,
  'linkedin.repost': /^repost\b/i,
  'linkedin.number-of-comments': /^[\d,]+\s+comments?$/i,
  /** Shows the comments of a post, and then more of them. */
  'linkedin.show-comments': /\d[\d,]*\s+comments?\b|\b(view|show|see|load)\b.*\bcomments?\b/i,
  'linkedin.more-comments': /^see\b.*\bmore comments?/i,
  'linkedin.load-more': /^load more$/i,
  'linkedin.post-menu': /control menu|more actions/i,
  'linkedin.copy-link': /^copy link to post$/i,
  'linkedin.copied': /copied/i,
  'linkedin.message': /^message( |$)/i,
  'linkedin.message-field': /message/i,
  'linkedin.connect': /^connect$|^invite .+ to connect|^connect with/i,
  /** An invitation that waits for its answer. */
  'linkedin.pending': /^pending(,|$)/i,
  'linkedin.more-actions': /^more( actions| profile actions)?$/i,
  'linkedin.add-note': /add a note/i,
  'linkedin.send-invitation': /^(send|send invitation|send now|send without a note)$/i,
  /** Headings of a profile. */
  'linkedin.about': /\babout\b/i,
  'linkedin.activity': /^activity/i,
  'linkedin.experience': /^experience/i,
  'linkedin.current-company': /current company/i,

  'reddit.user-menu': /user menu/i,
  'reddit.comment': /^comment$/i,
  'reddit.reply': /^reply$/i,
  /** Buttons that show more of a thread. */
  'reddit.more': /(view|see|load|\d+) more comment|show more|more repl/i,
  'reddit.flair': /flair/i,
  'reddit.needs-flair': /post flair is required|add flair|required flair/i,
  /** Buttons that are no flairs. */
  'reddit.control': /add flair|search|cancel|close|open menu|open chat|user menu|navigation/i,
  'reddit.send': /send/i,
  'reddit.join': /^join$/i,
  'reddit.joined': /\bJoined\b/,
  'reddit.no-results': /\bcouldn.t find any results\b/i,

  'threads.log-in': /^log in$/i,
  'threads.profile': /^profile$/i,
  /** The button that opens the field for a post. */
  'threads.create': /^create$/i,
  /** The button may show the number of replies. */
  'threads.reply': /^(reply|comment)(\s+\d[\d.,]*\s*[km]?)?$/i,
  'threads.replying-to': /\breplying to\b/i,
  'threads.no-results': /\bno results\b/i,
  'threads.retry': /^retry$/i,
  'threads.failed': /something went wrong, please try again later\./i,
  'threads.gone':
    /^(this (post|content) isn.t available|this post is not available|sorry, this page isn.t available)[.!]?$/i,

  'google.website': /\bwebsite\b/i,

  'instagram.post': /^post$/i,
  'instagram.pinned': /pinned/i,
  'instagram.private': /this account is private/i,
  'instagram.gone': /page isn.t available|user not found/i,
  'instagram.message': /^message( @?[\w.]+)?$/i,
  /** What a conversation shows beside its messages. */
  'instagram.beside-messages':
    /^(sent|seen|delivered|message|details|information|today|yesterday|active now)$/i,

  'x.ad': /^(Ad|Promoted)$/,
  /** Why a list shows a post, above it. */
  'x.reposted': /\b(reposted|retweeted)\b/i,
  'x.pinned': /^pinned\b/i,
  'x.replying-to': /\breplying to @/i,
  'x.follows-you': /^follows you$/i,
  /** Other lines about following in a list of people. */
  'x.followed': /^(follow|following|followed by\b.*|click to follow\b.*)$/i,
  'x.following': /^(following|unfollow)\b/i,
  'x.send': /^(reply|post)$/i,
  /** The button that throws away an unsent text. The other one saves it. */
  'x.discard': /^discard$/i,
  /** The account has asked to follow somebody. */
  'x.requested': /pending|requested|cancel.*request/i,
  /** Shown in place of a chat. */
  'x.use-number': /^use x number$/i,
  /** Notices in place of what a page should show. */
  'x.slow-down': /rate limit exceeded|something went wrong|temporarily limited/i,
  'x.missing': /account suspended|this account doesn.t exist/i,
  'x.protected': /these posts are protected/i,
  'x.no-results': /\bno results for\b/i,
};

export type Label = keyof typeof LABELS;

/** `unknown`: the page is not in English, and may say the same in other words. */
export type Answer = 'yes' | 'no' | 'unknown';

/** Whether one of the texts says this. `language` is the one that the page names, such as "en-US". */
export const says = (texts: string[], label: Label, language: string): Answer =>
  answer(texts, LABELS[label], isEnglish(language));

function answer(texts: string[], words: RegExp, isKnown: boolean): Answer {
  if (texts.some((text) => words.test(text.trim()))) return 'yes';
  return isKnown ? 'no' : 'unknown';
}

/** A page that names no language is taken for English. */
export const isEnglish = (language: string): boolean => /^(en([-_]|$)|$)/i.test(language);

const table = Object.entries(LABELS).map(([label, words]) => `'${label}': ${words}`);

/** The function `says` as source text, since pages cannot import it. */
export const SAYS = `(texts, label, language) => (${answer})(texts, {${table}}[label], (${isEnglish})(language))`;

// Turns an agent's log entry into the common form that the activity log and the calendar use.

import { agentModelLabel } from './ai-providers.ts';
import { linkedinSlug, normHandle } from './handle.ts';
import { platformChannel, platformFacts, siteAddress } from './platforms.ts';
import type {
  ActivityEntry,
  ActivityMethod,
  ActivityThreadNode,
  Agent,
  PlatformKey,
  StateLogEntry,
} from './records/records.ts';

type Target = Partial<
  Pick<ActivityEntry, 'content' | 'postUrl' | 'repliedToUser' | 'repliedToUrl' | 'targetText' | 'targetTitle'>
>;
type Reader = (entry: StateLogEntry, agent: Agent) => Target;

const post: Reader = (entry) => ({
  content: entry.tweet || entry.post,
  postUrl: entry.tweetUrl || entry.postUrl || entry.url,
});

/** Threads does not tell the address of a new post. It is the first one on the profile. */
const threadsPost: Reader = (entry, agent) => {
  const account = normHandle(agent.threadsHandle);
  const profile = account && `${siteAddress(agent.platform)}@${account}`;
  const { content, postUrl } = post(entry, agent);
  return { content, postUrl: postUrl || profile };
};

const reply: Reader = (entry) => ({
  content: entry.reply,
  postUrl: entry.repliedToUrl || entry.url,
  repliedToUser: entry.author,
  repliedToUrl: entry.repliedToUrl || entry.url,
  targetText: entry.targetText,
});

const comment: Reader = (entry) => ({
  content: entry.comment,
  postUrl: entry.postUrl,
  repliedToUser: entry.author,
  repliedToUrl: entry.postUrl,
  targetText: entry.captionSnippet || entry.targetText,
});

const redditPost: Reader = (entry) => ({
  content: entry.post,
  postUrl: entry.url || entry.postUrl,
  targetTitle: entry.title,
});

const redditReply: Reader = (entry) => ({
  content: entry.reply,
  postUrl: entry.url,
  repliedToUser: entry.subreddit && `r/${entry.subreddit}`,
  repliedToUrl: entry.url,
  targetText: entry.targetComment,
  targetTitle: entry.title,
});

const postOrReply =
  (ownPost: Reader): Reader =>
  (entry, agent) =>
    entry.type === 'reply' ? reply(entry, agent) : ownPost(entry, agent);

/** No entries for outreach agents: they log drafts only, and their sent messages are stored elsewhere. */
const READERS: Partial<Record<PlatformKey, Reader>> = {
  'twitter-post': post,
  'linkedin-post': post,
  'threads-post': threadsPost,
  'twitter-reply': reply,
  'threads-reply': reply,
  'github-twitter': postOrReply(post),
  'reddit-post': postOrReply(redditPost),
  'reddit-reply': redditReply,
  instagram: comment,
  'linkedin-comment': comment,
  facebook: comment,
};

export function normalizeRunEntry(entry: StateLogEntry, agent: Agent): ActivityEntry {
  const read = READERS[agent.platform]?.(entry, agent) ?? {};
  // A missing text may also be stored as null.
  const content = read.content || '';
  const postUrl = read.postUrl || '';
  const repliedToUser = read.repliedToUser || '';
  const repliedToUrl = read.repliedToUrl || '';
  const targetText = read.targetText || '';
  const targetTitle = read.targetTitle || '';
  const answered = repliedToUser || targetText || targetTitle;
  const parent = { role: 'parent', author: repliedToUser, title: targetTitle, text: targetText } as const;
  const logged = Array.isArray(entry.thread) ? entry.thread : [];
  const thread: ActivityThreadNode[] | undefined = logged.length ? logged : answered ? [parent] : undefined;
  const channel = platformChannel(agent.platform);
  const method = methodOf(entry, agent);
  const person = thread?.findLast((node) => node.author)?.author ?? '';
  // `repliedToUser` of a Reddit reply is the subreddit, not a person.
  const reached = agent.platform === 'reddit-reply' ? person : repliedToUser || person;
  const recipient = method === 'content' ? '' : reached;

  return {
    platform: agent.platform === 'github-twitter' ? 'twitter-post' : agent.platform,
    agentId: agent.id,
    agentName: agent.personaName || 'Agent',
    handle: agent.twitterHandle || agent.threadsHandle || agent.instagramHandle || agent.linkedinHandle || '',
    type: entry.type,
    content,
    postUrl,
    repliedToUser,
    repliedToUrl,
    targetText,
    targetTitle,
    ts: Date.parse(entry.at) || 0,
    thread,
    model: entry.model || agentModelLabel(agent),
    usage: entry.usage ?? undefined,
    isTrial: entry.isTrial ?? false,
    status: 'posted',
    channel,
    method,
    recipient,
    // Messages on LinkedIn only know the address of the profile, so it identifies people in comments, too.
    recipientKey: recipient && (linkedinSlug(entry.profileUrl) ?? normalizeRecipient(channel, recipient)),
  };
}

function methodOf(entry: StateLogEntry, agent: Agent): ActivityMethod {
  if (agent.platform === 'email-outreach') return 'email';
  if (platformFacts(agent.platform)?.purpose === 'message') return 'dm';
  return entry.type === 'post' || entry.type === 'github-post' ? 'content' : 'public';
}

/** The same key for a person however the name is written; empty for a place such as a subreddit. */
export function normalizeRecipient(channel: string, value: unknown): string {
  const name = String(value ?? '')
    .trim()
    .toLowerCase();
  if (channel === 'email') return name;
  const person = name.replace(/^@/, '').replace(/^u\//, '');
  return person.startsWith('r/') ? '' : person;
}

// The data about a business or person: what a source finds, what is learned later, and what the functions
// that look somebody up need.

import type { LlmChat, WebSearch } from '../../generation/generation.ts';
import type {
  CommonConfig,
  EmailOutreachConfig,
  EmailOutreachState,
  EmailSource,
  EmailSourceCursors,
  EmitAgentEvent,
} from '../../shared/shared.ts';
import type { EmailCandidate } from './addresses.ts';

export type EmailConfig = CommonConfig & EmailOutreachConfig;

/** A business or a person, as a source or a list names it. */
export interface ProspectCandidate {
  /** Every key under which it may turn up again, such as `domain:acme.com`. One shared key is enough. */
  identityKeys: string[];
  source: EmailSource | 'csv-list';
  name: string | null;
  company: string | null;
  /** In lower case, without a leading "www." */
  domain: string | null;
  siteUrl: string | null;
  /** The page where it was found. */
  sourceUrl: string | null;
  /** How it was found, in short lines. */
  evidence: string;
  phone?: string | null;
  location?: string | null;
  /** The public address of a GitHub account. */
  knownEmail?: string | null;
  /** Only from Product Hunt: a link that leads to the product's own site. */
  phOutbound?: string | null;

  title?: string | null;
  research?: CandidateResearch;
}

export interface CandidateResearch {
  personEvidence?: { url: string | null; text: string }[];
  linkedinUrl?: string;
  personObservations?: string[];
  /** The words next to the address on the site, which often tell whose address it is. */
  besideEmail?: string;
  /** Why this address, as a sentence for the user. */
  emailChoice?: string;
  /** What else the user's list says about them. */
  signals?: unknown;
}

export interface Person {
  name: string;
  role: string | null;
  /** Only other people say so, not the business's own site. */
  isHearsay?: boolean;
  /** The sentence on the business's own site that names the person. */
  words?: string;
}

/** Contacts that a company's pages name. Some are other people's: `ownContacts` leaves them out. */
export interface SiteContacts {
  /** Addresses on the company's own domain come first. */
  emails: EmailCandidate[];
  phone: string | null;
  /** Words around whatever may say who runs the company. */
  passages: string[];
  /** The person who runs the company, as its site says. */
  owner?: Person | null;
  /**
   * The day on which some pages that may show a person's address did not load. They are read again the next
   * day.
   */
  missedOn?: string;
  /** They did not load because there is no network, so nothing was found out. */
  isOffline?: true;
}

/** What every function that looks somebody up is given. */
export interface ResearchContext {
  config: EmailConfig;
  chat: LlmChat;
  emit: EmitAgentEvent;
  /** The whole application shares one web search, so that its requests stay at a human pace. */
  search: WebSearch;
  /**
   * The unchanged source of a page. Rejects when the page does not load, or when it is inside the user's own
   * network.
   */
  httpsGetText(url: string, headers?: Record<string, string>, redirects?: number): Promise<string>;
  /**
   * Null if there is no entry, or only an expired one. An empty text means that an earlier look-up found
   * nothing.
   */
  cacheGet<T = unknown>(key: string, maxAgeDays: number): T | null;
  cacheSet(key: string, value: unknown): void;
  /** See `Host`. */
  hasNetwork(): Promise<boolean>;
  /**
   * Called when a site, a service or the model did not answer. Then no final result is stored about the
   * business, since a later attempt may find what is missing.
   */
  unanswered(why?: string): void;
}

export interface DiscoveryContext extends ResearchContext {
  /** The positions of the campaign's searches. Each source changes only its own. */
  state: EmailOutreachState & { perSourceOffsets: EmailSourceCursors };
  budget: { pagesLeft: number };
  /** Counts a page that was loaded. */
  bumpPages(): void;
  /**
   * False for a candidate that the agent already knows. Call it as the last check, since it marks the
   * candidate as known.
   */
  accept(candidate: ProspectCandidate): boolean;
}

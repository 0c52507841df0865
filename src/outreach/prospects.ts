// The people whom agents have researched, with one row for each profile key.

import { normHandle } from '../shared/shared.ts';
import type { Connection } from './connection.ts';
import { profileKey } from './handles.ts';
import { given, isoTime } from './values.ts';

/** A row of the table `prospects`. */
export interface OutreachProspect {
  /** The profile key. The public handle is in `prospect_key`. */
  handle: string;
  platform: string;
  account_key: string | null;
  prospect_key: string | null;
  profile_url: string | null;
  display_name: string | null;
  profile_json: string;
  website_summary: string | null;
  score: number | null;
  score_reasoning: string | null;
  /** 1 if the person accepts messages, 0 if not, null if that was never checked. */
  dm_open: number | null;
  first_seen_at: string;
  last_scraped_at: string | null;
}

export interface ProspectInput {
  handle: string;
  platform?: string | null;
  /** The sending Instagram account. Together with `agentId` it is part of the person's key. */
  accountKey?: string | null;
  agentId?: string | null;
  prospectKey?: string | null;
  profileUrl?: string | null;
  /** Whatever the agent has found out. Stored unchanged. */
  profile?: object | null;
  displayName?: string | null;
  websiteSummary?: string | null;
  score?: number | null;
  scoreReasoning?: string | null;
  dmOpen?: boolean | null;
}

export function createProspects({ getDb }: Connection) {
  return {
    /** Missing fields keep their stored value, but the profile is always replaced. */
    upsertProspect(prospect: ProspectInput): void {
      const platform = prospect.platform || 'twitter-dm';
      const { profile } = prospect;
      const now = isoTime();
      getDb().run(UPSERT, {
        handle: profileKey(platform, prospect.handle, prospect.accountKey, prospect.agentId),
        platform,
        account: platform === 'instagram-dm' ? given(normHandle(prospect.accountKey)) : null,
        key: given(prospect.prospectKey) ?? given(normHandle(prospect.handle)),
        profileUrl: given(prospect.profileUrl) ?? given((profile as { profileUrl?: string })?.profileUrl),
        displayName: given(prospect.displayName),
        profile: JSON.stringify(profile || {}),
        websiteSummary: given(prospect.websiteSummary),
        score: given(prospect.score),
        scoreReasoning: given(prospect.scoreReasoning),
        dmOpen: prospect.dmOpen == null ? null : Boolean(prospect.dmOpen),
        now,
      });
    },

    getProspect(
      handle: string,
      platform?: string | null,
      account?: string | null,
      agentId?: string | null,
    ): OutreachProspect | null {
      const key = profileKey(platform, handle, account, agentId);
      return getDb().get<OutreachProspect>('SELECT * FROM prospects WHERE handle = ?', key) ?? null;
    },

    listAllProspects: () => getDb().all<OutreachProspect>('SELECT * FROM prospects'),
  };
}

const UPSERT = `
  INSERT INTO prospects (handle, platform, account_key, prospect_key, profile_url, display_name, profile_json,
    website_summary, score, score_reasoning, dm_open, first_seen_at, last_scraped_at)
  VALUES (:handle, :platform, :account, :key, :profileUrl, :displayName, :profile,
    :websiteSummary, :score, :scoreReasoning, :dmOpen, :now, :now)
  ON CONFLICT (handle) DO UPDATE SET
    platform = excluded.platform,
    account_key = coalesce(excluded.account_key, account_key),
    prospect_key = coalesce(excluded.prospect_key, prospect_key),
    profile_url = coalesce(excluded.profile_url, profile_url),
    display_name = coalesce(excluded.display_name, display_name),
    profile_json = excluded.profile_json,
    website_summary = coalesce(excluded.website_summary, website_summary),
    score = coalesce(excluded.score, score),
    score_reasoning = coalesce(excluded.score_reasoning, score_reasoning),
    dm_open = coalesce(excluded.dm_open, dm_open),
    last_scraped_at = excluded.last_scraped_at`;

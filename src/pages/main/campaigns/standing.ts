// How a person in a campaign can be reached, and what has happened with them so far. Pure functions.

import { type CampaignProspect, protectionFacts } from '../../../shared/shared.ts';

export function contactQuality({
  email,
  phone,
  email_method: method,
}: Pick<CampaignProspect, 'email' | 'phone' | 'email_method'>): string {
  if (method === 'pattern') return 'Generic inbox';
  if (method === 'pattern-name') return 'Best-guess personal email';
  if (method === 'csv') return 'From your list';
  if (method === 'manual') return 'Set by you';
  if (email) return 'Public email';
  return phone ? 'Phone found' : 'Research only';
}

export function standing({
  replyProtection,
  campaign_status: status,
  last_sent_at: lastSent,
}: Pick<CampaignProspect, 'replyProtection' | 'campaign_status' | 'last_sent_at'>): string {
  if (replyProtection) return protectionFacts(replyProtection.kind).label;
  const [first, ...rest] = lastSent ? 'sent' : (status || 'researched').replaceAll('_', ' ');
  return first.toUpperCase() + rest.join('');
}

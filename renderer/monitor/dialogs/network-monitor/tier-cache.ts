import { type SnapshotSections, TCP_TIERS, UDP_TIERS } from "./snapshot-command.ts";

const TIER_CACHE_LIMIT = 32;

/** For each session, where in the lists of option sets the next poll begins. The latest entry is last. */
const tierCache = new Map<string, { tcp: number; udp: number }>();

export const getCachedTiers = (sessionId: string) => tierCache.get(sessionId) ?? { tcp: 0, udp: 0 };

export const resetCachedTiers = (sessionId: string): void => void tierCache.delete(sessionId);

export function setCachedTiers(sessionId: string, { tcpTier, udpTier }: SnapshotSections): void {
  const udp = udpTier ? tierIndex(UDP_TIERS, udpTier) : getCachedTiers(sessionId).udp;
  tierCache.delete(sessionId);
  tierCache.set(sessionId, { tcp: tierIndex(TCP_TIERS, tcpTier), udp });
  for (const oldest of [...tierCache.keys()].slice(0, -TIER_CACHE_LIMIT)) tierCache.delete(oldest);
}

const tierIndex = (tiers: readonly string[], tier: string): number => Math.max(0, tiers.indexOf(tier));

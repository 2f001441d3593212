/** Where Core places a user: the pool with its limits, a sandbox on lease, and the events that keep chats in step. */
import { amount, compact, vocabulary, words } from '../../../shared/reading/loose.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { PRODUCT } from '../../account/values.ts';
import { cleanSegment } from './coreServiceProfile.ts';

const MIB = 1024 * 1024;
const LIMITS = {
  enterprise: [10, 7_200, 100 * MIB, 500, 1024 * MIB],
  pro: [3, 3_600, 25 * MIB, 250, 250 * MIB],
  'local-dev': [1, 1_800, 5 * MIB, 100, 50 * MIB],
  free: [1, 1_800, 10 * MIB, 100, 100 * MIB],
} as const;
export type UserPoolKind = keyof typeof LIMITS;

export function limitsForPool(kind: string) {
  const row = LIMITS[Object.hasOwn(LIMITS, kind) ? (kind as UserPoolKind) : 'free'];
  const [maxConcurrentSandboxes, sandboxTtlSeconds, maxChatSyncBytes, maxSyncEventsPerBatch, maxArtifactBytes] = row;
  return { maxConcurrentSandboxes, sandboxTtlSeconds, maxChatSyncBytes, maxSyncEventsPerBatch, maxArtifactBytes };
}

const tierOf = vocabulary({
  free: 'guest',
  personal: 'starter standard',
  pro: 'plus personal_pro power',
  enterprise: 'team business organization',
}); // assumed
const LOCAL_USER = 'local_';

export interface UserPoolRequest {
  product?: string;
  userId?: string;
  tenantId?: string;
  tier?: string;
  authSource?: string;
  email?: string;
  nowIso?: string;
}

export function resolveUserPoolRuntime(request: UserPoolRequest) {
  const product = cleanSegment(request.product, PRODUCT);
  const userId = cleanSegment(request.userId, 'anonymous');
  const tenantId = cleanSegment(request.tenantId);
  const tier = tierOf(request.tier) ?? 'free';
  const sentSource = cleanSegment(request.authSource);
  const isLocal = ['local-dev', 'local_dev', 'local', 'dev'].includes(sentSource) || userId.startsWith(LOCAL_USER);
  const kind: UserPoolKind = isLocal
    ? 'local-dev'
    : tenantId !== '' || tier === 'enterprise'
      ? 'enterprise'
      : tier === 'pro'
        ? 'pro'
        : 'free';
  const ownPool = tenantId === '' ? `${product}-${kind}` : `${product}-tenant-${tenantId}`;
  const userPoolId = isLocal ? `${product}-local-dev` : ownPool;
  const syncNamespace = `${userPoolId}:${userId}`;
  return compact({
    version: 'user_pool_resolution.v1' as const,
    product,
    userId,
    email: words(request.email)?.toLowerCase(),
    tenantId: tenantId || undefined,
    tier,
    authSource: isLocal ? 'local-dev' : sentSource || 'core-auth',
    userPoolId,
    sandboxPoolId: isLocal ? 'local-dev-sandbox' : `${userPoolId}-sandbox`,
    syncNamespace,
    chatSyncNamespace: `chat:${syncNamespace}`,
    entitlements: {
      chatSync: true,
      crossDeviceSync: !isLocal,
      cloudSandbox: !isLocal,
      localSandbox: isLocal,
      browserSandbox: !isLocal || tier === 'pro' || tier === 'enterprise',
    },
    limits: limitsForPool(kind),
    routing: {
      sandboxRegion: isLocal ? 'local' : 'ap-southeast-2',
      storageBucketHint: isLocal ? 'local-dev' : userPoolId,
    },
    audit: { source: 'vesk-core.userPoolRuntime' as const, resolvedAt: request.nowIso ?? new Date().toISOString() },
  });
}
export type UserPoolResolution = ReturnType<typeof resolveUserPoolRuntime>;

export interface SandboxLeaseRequest {
  purpose?: string;
  conversationId?: string;
  requestedTtlSeconds?: number | string;
}

const randomDigits = (count: number) =>
  Math.random()
    .toString(36)
    .slice(2, 2 + count);

const LEASE_TEXT = 72;
const SANDBOX_TEXT = 96;
const SHORTEST_LEASE_SECONDS = 60;

/**
 * A sandbox for a while. The same user and conversation get the same sandbox again; its id may be cut, so it tells no
 * conversations apart.
 */
export function buildSandboxLeaseDescriptor(
  resolution: UserPoolResolution,
  request: SandboxLeaseRequest = {},
  status = 'pending',
) {
  const { userId, userPoolId, sandboxPoolId } = resolution;
  const { sandboxTtlSeconds } = resolution.limits;
  const purpose = cleanSegment(request.purpose, 'chat');
  const conversationId = cleanSegment(request.conversationId);
  const wanted = Math.max(SHORTEST_LEASE_SECONDS, amount(request.requestedTtlSeconds) || sandboxTtlSeconds);
  const ttlSeconds = Math.min(sandboxTtlSeconds, wanted);
  const now = Date.now();
  const time = now.toString(36) + randomDigits(4);
  const place = cleanSegment([sandboxPoolId, userId, conversationId || purpose].join(':'), 'sandbox');
  return compact({
    version: 'sandbox_lease.v1' as const,
    // The time tells leases apart, so what stands before it is cut.
    leaseId: `lease_${place.slice(0, LEASE_TEXT - time.length - 1)}-${time}`,
    sandboxId: `sbx_${place.slice(0, SANDBOX_TEXT)}`,
    userId,
    userPoolId,
    sandboxPoolId,
    status,
    purpose,
    conversationId: conversationId || undefined,
    ttlSeconds,
    expiresAt: new Date(now + ttlSeconds * 1_000).toISOString(),
  });
}

export interface ChatSyncEventInput {
  id?: string;
  type?: string;
  conversationId?: string;
  payload?: unknown;
  createdAt?: string;
}

export function normalizeChatSyncEvent(resolution: UserPoolResolution, event: ChatSyncEventInput = {}) {
  const { payload } = event;
  return compact({
    id: event.id || `sync_${Date.now().toString(36)}_${randomDigits(8)}`,
    type: cleanSegment(event.type, 'conversation.upsert'),
    namespace: resolution.chatSyncNamespace,
    userId: resolution.userId,
    conversationId: cleanSegment(event.conversationId) || undefined,
    payload: typeof payload === 'object' && payload !== null ? (payload as JsonRecord) : {},
    createdAt: event.createdAt || new Date().toISOString(),
  });
}

const MARGIN_MS = 600_000;
const isPositive = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;

/** Core drops what no message has brought in time. It counts as expired a while before that. */
export const isAssistantAttachmentUploadStale = (
  { completedAt, ttlSeconds }: { completedAt?: number | undefined; ttlSeconds?: number | undefined },
  now: number,
  marginMs = MARGIN_MS,
): boolean => isPositive(completedAt) && isPositive(ttlSeconds) && now >= completedAt + ttlSeconds * 1_000 - marginMs;

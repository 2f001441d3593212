/** Reads from Core what a run made: the stream only announces it. */

import { AssistantArtifactReferenceV1 } from '../../core-contracts/artifacts/assistantArtifact.ts';
import { artifactRoutes } from '../../core-contracts/artifacts/routes.ts';
import { type Clock, pause, systemClock } from '../../shared/clock.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { retryAfterMsFromCoreBody } from '../../shared/retryAfter.ts';
import { coreReconnectDelayMs } from '../core-access/coreReconnect.ts';
import { AssistantRunStateConflictError } from '../fact-forms/assistantRunErrors.ts';
import type { AssistantRunAction } from './assistantRunReducer.ts';
import type { AssistantRunState } from './state/runState.ts';

/** The versions that cards name and no snapshot is held of: their cards cannot be shown yet. */
export function artifactVersionsToRead(
  { messages: held, artifactState }: AssistantRunState,
  messages: AssistantRunState['messages'] = held,
): AssistantArtifactReferenceV1[] {
  const missing = new Map<string, AssistantArtifactReferenceV1>();
  for (const { artifactCard } of messages) {
    const version = artifactCard && AssistantArtifactReferenceV1(artifactCard);
    if (!version || artifactState.snapshotsByVersionId.has(version.artifactVersionId)) continue;
    missing.set(version.artifactVersionId, version);
  }
  return [...missing.values()];
}

export interface ArtifactReadOptions extends AssistantArtifactReferenceV1 {
  conversationId: string;
  /** Asks the BFF. */
  ask(path: string): Promise<{ ok: boolean; status: number; data?: unknown }>;
  /** Takes the answer into the newest state of the conversation. */
  reduce(action: AssistantRunAction): AssistantRunState;
  /** Aborts when nobody wants the answer any more. */
  signal: AbortSignal;
  clock?: Clock;
  random?: () => number;
}

const ATTEMPTS = 6;
/** The version may not have reached the BFF yet, or neither of them can answer now. */
const passes = (status: number) => status === 0 || status === 404 || status === 408 || status === 429 || status >= 500;

/** Takes the version in as Core has answered it. Throws for another one. */
export function takeAssistantArtifactSnapshot(
  { conversationId, artifactId, artifactVersionId, reduce }: Omit<ArtifactReadOptions, 'ask' | 'signal'>,
  data: unknown,
): AssistantRunState {
  const artifact = isRecord(data) ? data.artifact : null;
  const version = isRecord(artifact) && isRecord(artifact.version) ? artifact.version : {};
  const isAsked =
    version.conversationId === conversationId &&
    version.artifactId === artifactId &&
    version.artifactVersionId === artifactVersionId;
  if (!isAsked)
    throw new AssistantRunStateConflictError('Assistant artifact snapshot binding does not match the request.');
  return reduce({ type: 'artifactSnapshotResponse', artifactId, artifactVersionId, body: data });
}

/** The state with the version; null when Core does not give it. Throws for an answer that breaks Core's contract. */
export async function readAssistantArtifactSnapshot(options: ArtifactReadOptions): Promise<AssistantRunState | null> {
  const { artifactId, artifactVersionId, ask, signal, clock = systemClock, random = Math.random } = options;
  const path = artifactRoutes.version.pathOrNull({ artifactId, artifactVersionId });
  const since = clock.now();
  for (let attempt = 1; path !== null && !signal.aborted; attempt++) {
    const { ok, status, data } = await ask(path);
    if (signal.aborted) break;
    if (ok) return takeAssistantArtifactSnapshot(options, data);
    if (!passes(status) || attempt === ATTEMPTS) break;
    const retryAfterMs = retryAfterMsFromCoreBody(data);
    const delay = coreReconnectDelayMs(attempt, { retryAfterMs, outageMs: clock.now() - since, random: random() });
    await pause(clock, delay, signal);
  }
  return null;
}

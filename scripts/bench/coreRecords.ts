/** What reading Core's records costs beside parsing their text. */
import { normalizeArtifactPreviewStatusSnapshot } from '../../core-contracts/artifacts/artifactStatus.ts';
import { normalizeBrainMemoryReference } from '../../core-contracts/domains/brain-memory/references.ts';
import { normalizeDeviceRegistryRecord } from '../../core-contracts/domains/devices/registry.ts';
import { normalizeVeskLiveGuidanceEvent } from '../../core-contracts/domains/live-session/records.ts';
import { normalizeVeskLiveSourceSignal } from '../../core-contracts/domains/live-session/signals.ts';
import { normalizeSharedAuditEvent } from '../../core-contracts/domains/policy/sharedActions.ts';
import { normalizeRequestRoutingDecision } from '../../core-contracts/domains/runtime/requestRouting.ts';
import { normalizeToolResultSummary } from '../../core-contracts/domains/runtime/toolResults.ts';
import { AgentKernelEventV1 } from '../../core-contracts/mcp/agentKernel.ts';
import { median, workTime } from '../timing.ts';

const RECORDS = 10_000;
const ROUNDS = 15;
const WARM_UP = 5;

const hex = (at: number) => at.toString(16).padStart(32, '0');
const time = '2026-01-01T00:00:00.000Z';

const OUTPUT =
  'The town was founded beside the river, where two trade routes met. Its market hall, rebuilt after the great fire, still stands; the archive keeps the plans, the guild books and the letters of the council. Most visitors come in summer, when the boats run and the gardens behind the old wall are open.';

/** A record of each kind as Core sends it, with its reader. */
const kinds: [make: (at: number) => object, read: (value: unknown) => unknown][] = [
  [
    at => ({
      deviceId: `device_${hex(at)}`,
      ownerUserId: `user_${hex(1)}`,
      kind: 'desktop',
      deviceName: `Mac ${at}`,
      platform: 'darwin',
      osVersion: '26.1',
      appVersion: '1.1.1',
      status: 'online',
      clientMode: 'desktop',
      capabilities: { screen: true, input: true, shell: false, files: true },
      capabilitiesStatus: { screen: 'ready', input: 'ready', files: { tier: 'interactive' } },
      executorMode: 'native',
      resumeSupported: true,
      lastSeenAt: time,
      createdAt: time,
      updatedAt: time,
    }),
    value => normalizeDeviceRegistryRecord(value),
  ],
  [
    at => ({
      toolName: 'web_search',
      callId: `agent_tool_call_${hex(at)}`,
      status: 'succeeded',
      ok: true,
      summary: `Found ${at} pages about the history of the town.`,
      latencyMs: 812,
      outputChars: 4_096,
      outputPreview: OUTPUT,
      citations: [{ id: 'c1', title: 'The town', url: 'https://a.example/town' }],
      budget: { maxChars: 20_000, usedChars: 4_096, remainingChars: 15_904 },
    }),
    normalizeToolResultSummary,
  ],
  [
    at => ({
      auditId: `audit_${hex(at)}`,
      kind: 'tool_call',
      userId: `user_${hex(1)}`,
      conversationId: 'c',
      ts: time,
      action: { id: `a${at}`, kind: 'browser', toolName: 'browser_click', input: { selector: '#next' }, taskId: 't' },
      result: {
        id: `a${at}`,
        status: 'completed',
        startedAt: time,
        finishedAt: time,
        output: 'The next page is open.',
      },
      model: { provider: 'vesk', model: 'maker/model', usage: { inputTokens: 812, outputTokens: 64 } },
    }),
    normalizeSharedAuditEvent,
  ],
  [
    at => ({
      signalId: `signal_${hex(at)}`,
      kind: 'source.updated',
      sourceType: 'browser_tab',
      status: 'active',
      url: `https://a.example/page/${at}`,
      title: 'A page about trees',
      permissionStatus: 'granted',
      deviceId: `device_${hex(2)}`,
      conversationBinding: { conversationId: 'c', sessionId: 's' },
      occurredAt: time,
    }),
    normalizeVeskLiveSourceSignal,
  ],
  [
    at => ({
      guidanceId: `guidance_${hex(at)}`,
      type: 'text_guidance',
      status: 'running',
      sessionId: 's',
      message: 'Open the settings and choose the second row.',
      occurredAt: time,
      sourceSignalIds: ['a', 'b'],
    }),
    normalizeVeskLiveGuidanceEvent,
  ],
  [
    at => ({
      id: `memory_${hex(at)}`,
      kind: 'fact',
      scope: 'user',
      title: 'Tea',
      summary: 'Likes green tea in the morning.',
      score: 0.82,
      tags: ['drinks', 'habits'],
      citations: [{ id: 'c', label: 'Chat', createdAt: time }],
    }),
    normalizeBrainMemoryReference,
  ],
  [
    at => ({
      decisionId: `route_${hex(at)}`,
      route: 'web_search',
      reason: 'The question is about current events.',
      confidence: 0.91,
      fallbackRoutes: ['fast_chat'],
      conversationId: 'c',
      toolPreference: 'web_search',
      latencyTrace: { totalMs: 900, spans: [{ name: 'model', durationMs: 700 }] },
    }),
    normalizeRequestRoutingDecision,
  ],
  [
    at => ({
      artifactId: `artifact_${hex(at)}`,
      conversationId: 'c',
      status: 'ready',
      version: 3,
      canPreview: true,
      entrypoint: 'index.html',
      updatedAt: time,
    }),
    value => normalizeArtifactPreviewStatusSnapshot(value),
  ],
  [
    at => ({
      type: 'agent_kernel.event.v1',
      eventId: `agent_event_${hex(at)}`,
      runId: `agent_run_${hex(1)}`,
      seq: at + 1,
      eventType: 'invocation.started',
      facts: { name: 'web_search' },
      factsDigest: hex(at) + hex(at),
      occurredAt: time,
    }),
    value => AgentKernelEventV1(value),
  ],
];

export async function run(): Promise<{ name: string; ratio: number; aim: number }[]> {
  const records = Array.from({ length: RECORDS }, (_, at) => kinds[at % kinds.length]![0](at));
  const text = JSON.stringify(records);
  const parsed = JSON.parse(text) as unknown[];
  const parseAll = () => {
    if ((JSON.parse(text) as unknown[]).length !== RECORDS) throw new Error('Records were lost.');
  };
  const readAll = () => {
    parsed.forEach((record, at) => {
      if (!kinds[at % kinds.length]![1](record)) throw new Error(`Record ${at} does not read.`);
    });
  };
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const [parsing, reading] = [workTime(parseAll), workTime(readAll)];
    if (round >= 0) ratios.push(reading / parsing);
  }
  return [{ name: 'read 10,000 mixed records of Core, against parsing their text', ratio: median(ratios), aim: 3 }];
}

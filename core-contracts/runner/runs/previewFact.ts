/** Previews that the Runner serves on this computer, without their addresses: those hold a token. */
import { ifReads, orNull, own, type Read, record, where } from '../../../shared/reading/read.ts';
import { int, like, object, oneOf } from '../../../shared/reading/values.ts';
import { hexId } from '../../ids.ts';
import { counted, rootId, runnerCode, runnerId, runnerTime, workspaceProjectId } from '../forms.ts';

export const LOCAL_PREVIEW_PORTS = { min: 1_024, max: 65_535 } as const;
export const LOCAL_PREVIEW_KINDS = ['static', 'dev_server'] as const;
export const LOCAL_PREVIEW_RETAIN = ['session'] as const;
export const LOCAL_PREVIEW_RESTART_ERROR_CODES = [
  'preview_not_found',
  'preview_server_exited',
  'preview_server_unreachable',
  'preview_restart_failed',
] as const;

const runnerPreviewId = like(hexId('preview_session'));
const linkPreviewId = like(hexId('preview_link'));
/** A link that was opened in the preview, without a Runner behind it. */
export const isLinkPreviewId = (value: unknown): value is string => linkPreviewId(value) !== undefined;
const previewId = (value: unknown) => runnerPreviewId(value) ?? linkPreviewId(value);
export const isLocalPreviewId = (value: unknown): value is string => previewId(value) !== undefined;

const port = int(LOCAL_PREVIEW_PORTS.min, LOCAL_PREVIEW_PORTS.max);
const linkPort = int(1, 65_535);
const kind = oneOf(LOCAL_PREVIEW_KINDS);
const source = oneOf(['task', 'user']);

const preview = record({
  previewId: runnerPreviewId,
  runId: orNull(runnerId),
  kind,
  port: counted(LOCAL_PREVIEW_PORTS.min, LOCAL_PREVIEW_PORTS.max),
  retain: oneOf(LOCAL_PREVIEW_RETAIN),
  startedAt: orNull(runnerTime),
  source: ifReads(source),
});
/** As the Runner lists it. */
export type LocalPreview = Read<typeof preview>;
export const sanitizeLocalPreview = orNull(preview);

export interface LocalPreviewFact {
  previewId: string;
  kind: (typeof LOCAL_PREVIEW_KINDS)[number];
  port: number;
  runId: string | null;
  projectId: string | null;
  rootId: string | null;
  phase: 'ready' | 'stopped';
  /** Why it stopped. */
  reason: string | null;
  source?: 'task' | 'user';
}

export interface PreviewFactSources {
  projectOf?(rootId: string | null, runId: string | null): string | null;
  portOf?(previewId: string): number | null;
}
const rowKind = oneOf(['preview.session.started', 'preview.ready', 'preview.session.stopped']);

/** Of one row of the Runner's ledger. Its halves may each hold a part of the fact. */
export function readRunnerPreviewFact(
  kindOfRow: unknown,
  row: unknown,
  { projectOf, portOf }: PreviewFactSources = {},
): LocalPreviewFact | null {
  const event = rowKind(kindOfRow);
  const whole = object(row) ?? {};
  const payload = object(own(whole, 'payload')) ?? whole;
  const halves = [object(own(payload, 'core')) ?? payload, object(own(payload, 'local')) ?? {}, payload, whole];
  const given = (key: string) => halves.map(half => own(half, key)).find(value => (value ?? null) !== null);
  const id = previewId(given('previewId'));
  if (!event || !id) return null;
  const runId = runnerId(given('runId')) ?? null;
  const root = rootId(given('rootId')) ?? null;
  const projectId = workspaceProjectId(projectOf?.(root, runId)) ?? null;
  const ids = { previewId: id, runId, projectId, rootId: root };
  if (event === 'preview.session.stopped') {
    return {
      ...ids,
      kind: given('kind') === 'static' ? 'static' : 'dev_server',
      port: port(given('port')) ?? portOf?.(id) ?? 0,
      phase: 'stopped',
      reason: runnerCode(given('reason')) ?? null,
    };
  }
  const served = kind(given('kind'));
  const at = port(given('port'));
  const startedBy = source(given('source'));
  if (!served || !at) return null;
  return { ...ids, kind: served, port: at, phase: 'ready', reason: null, ...(startedBy && { source: startedBy }) };
}

const fact = record({
  previewId,
  kind,
  port: (value: unknown) => linkPort(value) ?? 0,
  runId: orNull(runnerId),
  projectId: orNull(workspaceProjectId),
  rootId: orNull(rootId),
  phase: oneOf(['ready', 'stopped']),
  reason: orNull(runnerCode),
  source: ifReads(source),
});
/** For pages, of what they were sent. */
export const sanitizeLocalPreviewFact = orNull(where(fact, ({ phase, port }) => phase === 'stopped' || port > 0));

const LOOPBACK_HOSTS: readonly string[] = ['127.0.0.1', 'localhost', '[::1]'];
export const isLoopbackHost = (host: string): boolean => LOOPBACK_HOSTS.includes(host);
/** The address of a text; null when it is none, too long, or says who signs in. */
export function plainAddress(value: unknown): URL | null {
  if (typeof value !== 'string' || value.length > 2_048 || !URL.canParse(value)) return null;
  const url = new URL(value);
  return url.username === '' && url.password === '' ? url : null;
}

/** The address of a preview, when the isolated view may load it: on this computer, and on the preview's own port. */
export function loopbackPreviewUrl(address: unknown, at: unknown): URL | null {
  const url = plainAddress(address);
  const own = port(at);
  return url?.protocol === 'http:' && isLoopbackHost(url.hostname) && own && url.port === String(own) ? url : null;
}

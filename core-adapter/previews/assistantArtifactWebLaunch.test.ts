import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settle, TestClock } from '../../shared/testClock.ts';
import type { LiveSurfaceControls, LiveSurfaceFrame, WebLaunchOptions } from './assistantArtifactWebLaunch.ts';
import {
  assistantArtifactPreviewLaunchMode,
  createAssistantArtifactWebLaunchController,
  LIVE_SURFACE_READY_MS,
} from './assistantArtifactWebLaunch.ts';

const HASH = 'a'.repeat(64);
const shown = { level: 'full_preview', label: 'Full Preview' };
const profiles = { cspProfile: 'csp', sandboxProfile: 'scripts_blocked_v1' };
const body = { mimeType: 'text/html; charset=utf-8', byteLength: 12 };
const renderer = {
  deliveryId: 'd',
  contentDigest: HASH,
  ...body,
  capability: { renderer: 'r', ...profiles, ...shown },
};
const descriptor = {
  artifactId: 'a',
  requestedArtifactVersionId: 'v',
  deliveredArtifactVersionId: 'v',
  selection: 'requested_version',
  attempt: { attemptId: 't', artifactVersionId: 'v' },
  content: { ...body, contentHash: HASH },
  capability: { runtime: 'html', ...shown },
  delivery: { mode: 'controlled_renderer', previewUrl: '/api/artifacts/a/versions/v/preview', ...profiles, renderer },
};
const binding = {
  domain: 'assistant',
  runId: 'r',
  artifactId: 'a',
  artifactVersionId: 'v',
  deliveryId: 'd',
  contentDigest: HASH,
};
const [V2, V1] = ['vesk.core.live_surface.v2', 'vesk.core.live_surface.v1'];

/** A window with one frame, whose page is played by the test. */
function site() {
  const clock = new TestClock();
  const sent: Record<string, unknown>[] = [];
  const heard: unknown[] = [];
  let listener: ((event: { source: unknown; origin: string; data: unknown }) => void) | null = null;
  let load = () => {};
  let channel = '';
  let controls: LiveSurfaceControls | undefined;
  const state = { status: 200, answer: null as unknown };
  const contentWindow = { postMessage: (message: unknown) => void sent.push(message as Record<string, unknown>) };
  const frame = {
    contentWindow,
    focus: () => heard.push('focus'),
    remove: () => heard.push('removed'),
    addEventListener: (_type: string, work: () => void) => {
      load = work;
    },
    removeEventListener() {},
  } as LiveSurfaceFrame;
  const controller = createAssistantArtifactWebLaunchController({
    platform: 'web',
    location: { protocol: 'https:' },
    clock,
    window: {
      addEventListener: (_type, hear) => {
        listener = hear;
      },
      removeEventListener: () => {
        listener = null;
      },
    },
    fetch: async () => ({ ok: state.status < 300, status: state.status, json: async () => state.answer }),
    openFrame(_launch, given) {
      channel = given;
      return frame;
    },
  } satisfies WebLaunchOptions);
  const launch = async () => {
    state.answer = { ok: true, launch: { binding, expiresAt: '2999-01-01T00:00:00Z', interaction: true } };
    const opened = controller.launch({
      artifactId: 'a',
      artifactVersionId: 'v',
      runId: 'r',
      descriptor,
      interaction: true,
      liveSurface: {
        onReady: given => {
          controls = given;
        },
        onSelection: selection => void heard.push(selection),
        onEditAck: ack => void heard.push(ack),
      },
    });
    opened.catch(() => {});
    await settle();
    load();
    return { opened };
  };
  const say = (type: string, value: unknown, more: object = {}) =>
    listener?.({ source: contentWindow, origin: 'null', data: { source: V2, channel, type, value }, ...more });
  return { clock, sent, heard, state, controller, launch, say, controls: () => controls!, channel: () => channel };
}
const ready = { artifactId: 'a', artifactVersionId: 'v', protocolVersion: 2, edit: true };

test('which way a preview takes', () => {
  const cases: [Parameters<typeof assistantArtifactPreviewLaunchMode>[0], string][] = [
    [{ platform: 'web', location: { protocol: 'https:' } }, 'web'],
    [{ platform: 'web', location: { protocol: 'http:' } }, 'unavailable'],
    [{}, 'unavailable'],
    [{ platform: 'darwin', desktopPreviewBridge: true }, 'desktop'],
    [{ platform: 'darwin', desktopPreviewBridge: 'true' }, 'unavailable'],
  ];
  for (const [options, mode] of cases)
    assert.equal(assistantArtifactPreviewLaunchMode(options), mode, JSON.stringify(options));
});

test('only the launched page connects, and it is edited in steps that are numbered', async () => {
  const { sent, heard, launch, say, controls, controller, state } = site();
  const { opened } = await launch();
  assert.deepEqual(
    sent.map(one => [one['source'], one['type']]),
    [
      ['vesk.brell.live_surface.v2', 'connect'],
      ['vesk.brell.live_surface.v1', 'connect'],
    ],
  );
  say('ready', { ...ready, artifactVersionId: 'w' });
  say('ready', ready, { origin: 'https://elsewhere.example' });
  say('ready', ready, { source: {} });
  assert.equal(controls(), undefined);
  say('ready', ready);
  await opened;
  sent.length = 0;
  const edit = { editId: '12345678', selector: 'p' };
  controls().edit({ ...edit, type: 'edit.nothing' });
  controls().edit({ ...edit, type: 'edit.end', status: 'cancelled' });
  controls().restoreScroll({ y: 0.5 });
  assert.deepEqual(
    sent.map(({ source: _, channel: __, ...rest }) => rest),
    [
      { type: 'edit.end', selector: 'p', status: 'failed', seq: 2 },
      { type: 'scroll.restore', x: 0, y: 0.5 },
    ],
  );
  say('edit.ack', { type: 'preview', ok: true, seq: 1, reason: 'newer' });
  say('selection', null);
  say('selection', { kind: 'element' });
  assert.deepEqual(heard, [{ op: 'preview', seq: 1, selector: '', ok: true, reason: null }, null]);

  state.status = 503;
  await assert.rejects(controller.revoke(), { status: 503, code: 'artifact_preview_launch_invalid' });
  sent.length = 0;
  controls().clear();
  controls().focus();
  assert.deepEqual([sent, heard.at(-1)], [[], 'removed'], 'it is over all the same');
});

test('a page that says nothing in time, and one that knows the first protocol only', async () => {
  const { clock, launch, say, controls, sent, channel } = site();
  const silent = await launch();
  await clock.advance(LIVE_SURFACE_READY_MS);
  await assert.rejects(silent.opened, { message: 'Live Surface bridge did not become ready.' });
  const { opened } = await launch();
  say('ready', ready, { data: { source: V1, channel: channel(), type: 'ready', value: ready } });
  await opened;
  sent.length = 0;
  controls().edit({ type: 'edit.begin', editId: '12345678', selector: 'p' });
  assert.deepEqual([controls().protocol, sent], [1, []]);
});

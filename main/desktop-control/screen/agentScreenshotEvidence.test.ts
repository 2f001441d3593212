import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { registerDesktopScreenshotFilter } from '../../shared/pictures/desktopScreenshotMask.ts';
import {
  keepAgentScreenshot,
  keepBrowserScreenshot,
  withAgentScreenshotEvidence,
  withoutScreenshotImage,
} from './agentScreenshotEvidence.ts';

const png = (width: number, height: number) => {
  const bytes = Buffer.alloc(32);
  bytes.write('\x89PNG\r\n\x1a\n', 'latin1');
  bytes.write('IHDR', 12, 'latin1');
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
};
const urlOf = (bytes: Buffer, type = 'image/png') => `data:${type};base64,${bytes.toString('base64')}`;

test('a picture of the assistant is masked and kept, and only its reference goes on', async () => {
  const masked = png(40, 20);
  masked[31] = 7;
  const filter = async () => ({ bytes: masked, mimeType: 'image/png' as const, maskApplied: true, gridApplied: false });
  registerDesktopScreenshotFilter(Object.assign(filter, { prefetch: async () => [] }));
  const asked: JsonRecord[] = [];
  const put = async (request: JsonRecord) => {
    asked.push(request);
    return { ok: true as const, value: { evidence: { ref: 'runner_evidence_1' }, reported: true, reused: false } };
  };
  const image = urlOf(png(40, 20));
  const result = await withAgentScreenshotEvidence(
    { put },
    'screen_capture',
    { image, title: 'Notes' },
    { runId: 'r 1' },
  );
  const evidence = { localRef: 'runner_evidence_1', reported: true };
  assert.deepEqual(result, { image: urlOf(masked), title: 'Notes', maskApplied: true, evidence });
  const [{ runId, width, height, maskApplied, data } = {}] = asked;
  assert.deepEqual(
    [runId, width, height, maskApplied],
    ['vesk_use_local', 40, 20, true],
    'an id of another form is none',
  );
  assert.equal(data, masked.toString('base64'), 'never the picture without its mask');
  assert.deepEqual(withoutScreenshotImage(result), { title: 'Notes', maskApplied: true, evidence });

  for (const other of [{ image: 'https://a.test/a.png' }, { image: `${image}\n` }, [image], null]) {
    assert.equal(await withAgentScreenshotEvidence({ put }, 'screen_capture', other, {}), other);
  }
  const untouched = { image };
  assert.equal(await withAgentScreenshotEvidence({ put }, 'read_file', untouched, {}), untouched);
  assert.equal(asked.length, 1);
});

test('what the assistant saw of a page is kept for its run as it was masked there', async () => {
  const filter = () => assert.fail('the places to hide on the desktop are none of the page');
  registerDesktopScreenshotFilter(Object.assign(filter, { prefetch: async () => [] }));
  let asked: JsonRecord = {};
  const put = async (request: JsonRecord) => {
    asked = request;
    return { ok: false as const, code: 'runner_unavailable' };
  };
  const data = png(40, 20).toString('base64');
  const taken = { mimeType: 'image/png' as const, data, width: 40, height: 20, maskApplied: true };
  await keepBrowserScreenshot({ put }, { runId: 'run-1', toolCallId: 'call-1' }, taken);
  const { capturedAt, ...kept } = asked;
  assert.deepEqual(kept, { runId: 'run-1', toolCallId: 'call-1', source: 'vesk_use', ...taken });
});

test('a picture of a finer display is kept with its own size', async () => {
  registerDesktopScreenshotFilter(Object.assign(async () => null as never, { prefetch: async () => [] }));
  const jpeg = Buffer.from([0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, 0, 90, 0, 144, 1, 1, 0x11, 0]);
  let asked: JsonRecord = {};
  const put = async (request: JsonRecord) => {
    asked = request;
    return { ok: false as const, code: 'runner_unavailable' };
  };
  const frame = { width: 144, height: 90, scale: 2 };
  await keepAgentScreenshot({ put }, { runId: null, source: 'vesk_use', dataUrl: urlOf(jpeg, 'image/jpeg'), frame });
  assert.deepEqual([asked['width'], asked['height']], [144, 90]);
});

test('a picture that cannot be kept is handed on all the same', async () => {
  const log = recordingLog();
  const keep = (put: () => Promise<never>) =>
    keepAgentScreenshot({ put, log }, { runId: null, source: 'vesk_use', dataUrl: urlOf(png(4, 4)), frame: null });
  const refuse = (code: string) => async () => ({ ok: false, code }) as never;
  const failing = [refuse('runner_unavailable'), refuse('evidence_full'), () => Promise.reject(new Error('secret'))];
  for (const put of failing) assert.equal((await keep(put)).evidence, null, String(put));
  assert.deepEqual(
    log.lines.map(line => /\((\w+)\)\.$/.exec(String(line))?.[1]),
    ['evidence_full', 'evidence_put_failed'],
  );
});

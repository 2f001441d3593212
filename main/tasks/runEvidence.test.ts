import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TestClock } from '../../shared/testClock.ts';
import { clearRunEvidence, listRunEvidence, type RunEvidencePorts, readRunEvidenceImage } from './runEvidence.ts';

const ref = `device_attachment_${'a'.repeat(32)}`;
const png = Buffer.from('\x89PNG\r\n\x1a\nrest', 'latin1');
const json = { 'content-type': 'application/json' };

function ports(answer: () => Response | Promise<Response>, change: Partial<RunEvidencePorts> = {}) {
  const sent: string[] = [];
  const fetch = async (url: unknown, init?: RequestInit) => {
    sent.push(`${init?.method} ${url} ${init?.redirect}`);
    return answer();
  };
  return { sent, token: () => 'tok', baseUrl: 'https://bff.test', fetch: fetch as typeof globalThis.fetch, ...change };
}

test('an image comes as what its bytes are, or not at all', async () => {
  const image = (bytes: Uint8Array<ArrayBuffer> | string, type: string, headers = {}) =>
    readRunEvidenceImage(
      'run:1',
      ref,
      'thumbnail',
      ports(() => new Response(bytes, { headers: { 'content-type': type, ...headers } })),
    );
  assert.deepEqual(await image(new Uint8Array(png), 'image/PNG; q=1', { 'x-vesk-evidence-sha256': 'b'.repeat(64) }), {
    success: true,
    status: 200,
    dataUrl: `data:image/png;base64,${png.toString('base64')}`,
    mimeType: 'image/png',
    sha256: 'b'.repeat(64),
  });
  const cases: [Parameters<typeof image>, string][] = [
    [[new Uint8Array(png), 'image/jpeg'], 'evidence_not_image'],
    [[new Uint8Array(png.subarray(0, 8)), 'image/png'], 'evidence_not_image'],
    [['<svg/>', 'image/svg+xml'], 'evidence_not_image'],
    [['', 'image/png'], 'evidence_too_large'],
    [[new Uint8Array(5 * 1024 * 1024 + 1), 'image/png'], 'evidence_too_large'],
  ];
  for (const [args, code] of cases) {
    const answer = await image(...args);
    assert.equal(answer.success === false && answer.code, code);
  }
});

test('what is asked for is one run, and what goes wrong has a code', async () => {
  const missing = () => new Response('{"code":"evidence_cleared"}', { status: 410, headers: json });
  const there = ports(missing);
  assert.deepEqual(await readRunEvidenceImage('r', ref, 'huge', there), {
    success: false,
    code: 'evidence_cleared',
    status: 410,
  });
  assert.deepEqual(there.sent, [`GET https://bff.test/api/chat/runs/r/evidence/${ref} error`]);
  const invalid = { success: false, code: 'evidence_request_invalid', status: 400 };
  assert.deepEqual(await clearRunEvidence('..', there), invalid);
  assert.deepEqual(await readRunEvidenceImage('r', '../x', 'full', there), invalid);
  assert.equal(there.sent.length, 1);

  const lost = () => Promise.reject(new Error('offline'));
  const answers = [
    [await listRunEvidence('r', ports(missing, { token: () => ' ' })), 'assistant_run_bff_auth_required'],
    [await listRunEvidence('r', ports(lost)), 'evidence_unavailable'],
    [
      await listRunEvidence(
        'r',
        ports(() => new Response('<html>')),
      ),
      'evidence_answer_invalid',
    ],
    [
      await listRunEvidence(
        'r',
        ports(() => new Response('', { status: 409 })),
      ),
      'device_offline',
    ],
  ] as const;
  for (const [answer, code] of answers) assert.equal(answer.success === false && answer.code, code);
});

test('a device that never answers, and one that stops in the middle, do not hold up the page', async () => {
  const clock = new TestClock();
  const silent = (_url: unknown, init?: RequestInit) =>
    new Promise<Response>((_, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason)));
  const half = new ReadableStream({ start: to => to.enqueue(new Uint8Array(png)) });
  const stuck = ports(() => new Response(half, { headers: { 'content-type': 'image/png' } }), { clock });
  const answers = Promise.all([
    readRunEvidenceImage('r', ref, 'full', { ...stuck, fetch: silent as typeof globalThis.fetch }),
    readRunEvidenceImage('r', ref, 'full', stuck),
  ]);
  await clock.advance(30_000);
  const late = { success: false, code: 'evidence_device_timeout' };
  assert.deepEqual(await answers, [late, late]);
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { speechRecordingRequest, speechSynthesisRequest } from '../../window-contract/requests/speech.ts';
import {
  isVoiceShortcut,
  MICROPHONE_CONSENT_STORE_KEY,
  MicrophoneGate,
  type MicrophoneGateOptions,
} from './microphoneGate.ts';
import { createSpeechBridge } from './speechBridge.ts';

const audio = { trustedSource: true, isMainFrame: true, mediaTypes: ['audio'] };

function setUp(options: Partial<MicrophoneGateOptions> = {}, hasConsent = true) {
  const clock = new TestClock();
  const held = new Map<string, unknown>();
  if (hasConsent) held.set(MICROPHONE_CONSENT_STORE_KEY, { version: 1, grantedAt: 'then' });
  const told: string[] = [];
  let menus = 0;
  const gate = new MicrophoneGate({
    async confirmStart() {
      menus++;
      return true;
    },
    confirmFirstUse: async () => true,
    store: { get: key => held.get(key), set: (key, value) => void held.set(key, value) },
    osStatus: () => 'granted',
    askOs: async () => true,
    onState: ({ phase }) => void told.push(phase),
    forceRelease: reason => void told.push(`forced ${reason}`),
    clock,
    log: recordingLog(),
    ...options,
  });
  const codeOf = async () => {
    const begun = await gate.begin();
    return begun.ok ? 'ok' : begun.code;
  };
  return { gate, clock, held, told, codeOf, menus: () => menus };
}

test('one fresh press starts one recording; anything else needs the menu of the system', async () => {
  const { gate, clock, codeOf, menus } = setUp();
  gate.noteShortcut();
  await clock.advance(1000);
  const begun = await gate.begin();
  assert.ok(begun.ok);
  assert.equal(menus(), 0);
  assert.equal(await codeOf(), 'speech_recording_busy');
  assert.deepEqual(gate.end('mic_other'), { ok: false });
  assert.deepEqual(gate.end(begun.grantId), { ok: true });
  assert.equal(await codeOf(), 'ok');
  assert.equal(menus(), 1, 'the press was used up');
  gate.reset('navigation');
  gate.noteShortcut();
  await clock.advance(1600);
  await codeOf();
  assert.equal(menus(), 2);
});

test('the first time the person is asked whether they want it at all', async () => {
  const declined = setUp({ confirmFirstUse: async () => false }, false);
  assert.equal(await declined.codeOf(), 'speech_consent_declined');
  assert.equal(declined.held.size, 0);
  const allowed = setUp({}, false);
  assert.equal(await allowed.codeOf(), 'ok');
  assert.equal(allowed.menus(), 0);
  assert.equal(allowed.held.size, 1);
  for (const [status, asked, expected] of [
    ['restricted', true, 'speech_os_permission_denied'],
    ['not-determined', false, 'speech_os_permission_denied'],
    ['not-determined', true, 'ok'],
    ['unknown', false, 'ok'],
  ] as const) {
    assert.equal(await setUp({ osStatus: () => status, askOs: async () => asked }).codeOf(), expected, status);
  }
});

test('only the armed page gets the sound, once, and not for long', async () => {
  const { gate, clock, told, codeOf } = setUp();
  assert.equal(gate.allowMediaRequest(audio), false);
  await codeOf();
  for (const wrong of [
    { trustedSource: false },
    { isMainFrame: false },
    { mediaTypes: ['audio', 'video'] },
    { mediaTypes: [] },
  ]) {
    assert.equal(gate.allowMediaRequest({ ...audio, ...wrong }), false, JSON.stringify(wrong));
  }
  assert.equal(gate.allowMediaCheck({ trustedSource: true, mediaType: 'video' }), false);
  assert.equal(gate.allowMediaRequest(audio), true);
  assert.equal(gate.allowMediaRequest(audio), false);
  await clock.advance(65_000);
  assert.deepEqual(told, ['armed', 'recording', 'idle', 'forced overdue']);
  await codeOf();
  await clock.advance(10_000);
  assert.deepEqual(told.slice(4), ['armed', 'idle']);
  assert.equal(gate.allowMediaCheck({ trustedSource: true }), false);
});

test('a page that loads anew while the person is asked does not get the microphone', async () => {
  let answer = (_: boolean) => {};
  const { gate, codeOf } = setUp({ confirmStart: () => new Promise(resolve => (answer = resolve)) });
  const begun = codeOf();
  gate.reset('navigation');
  answer(true);
  assert.equal(await begun, 'speech_start_cancelled');
  assert.equal(gate.snapshot().phase, 'idle');
});

test('the shortcut is a press of its own keys', () => {
  const held = { shift: true, control: true, alt: false, meta: false, isAutoRepeat: false };
  const keys = { type: 'keyDown', code: 'Period', key: '>', ...held } as Electron.Input;
  assert.equal(isVoiceShortcut(keys, 'linux'), true);
  assert.equal(isVoiceShortcut({ ...keys, isAutoRepeat: true }, 'linux'), false);
  assert.equal(isVoiceShortcut(keys, 'darwin'), false);
  assert.equal(isVoiceShortcut({ ...keys, control: false, meta: true }, 'darwin'), true);
});

test('only what is known goes to Core, and only sound comes back', async () => {
  const recording = { mimeType: 'audio/webm', contentBase64: 'AAAA', idempotencyKey: 'a' };
  assert.ok(speechRecordingRequest(recording));
  for (const wrong of [
    { extra: 1 },
    { mimeType: 'audio/webm;codecs=opus' },
    { contentBase64: 'AAA' },
    { idempotencyKey: 'a/b' },
  ]) {
    assert.equal(speechRecordingRequest({ ...recording, ...wrong }), undefined, JSON.stringify(wrong));
  }
  const message = { conversationId: 'c', messageId: 'm' };
  assert.ok(speechSynthesisRequest({ ...message, modelId: 'a/b:free' }));
  for (const modelId of ['A/b', 'ab', null])
    assert.equal(speechSynthesisRequest({ ...message, modelId }), undefined, JSON.stringify(modelId));

  const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
  let answer = new Response('ID3....');
  const bridge = createSpeechBridge({ baseUrl: 'http://core.test', userToken: () => 't', fetch: async () => answer });
  assert.equal((await bridge.audio(attachmentId)).success, true);
  answer = new Response('RIFF....');
  assert.deepEqual(await bridge.audio(attachmentId), { success: false, code: 'speech_audio_invalid' });
  for (const [after, retryAfterMs] of [
    ['30', 30_000],
    ['3601', undefined],
    ['1.5', undefined],
  ] as const) {
    answer = Response.json({ code: 'busy' }, { status: 429, headers: { 'retry-after': after } });
    const refused = await bridge.transcribe({ attachmentId });
    assert.deepEqual(refused, { success: false, status: 429, code: 'busy', ...(retryAfterMs && { retryAfterMs }) });
  }

  let taken = 0;
  const endless = new ReadableStream({
    pull(to) {
      taken++;
      to.enqueue(new Uint8Array(2 ** 20).fill(32));
    },
  });
  answer = new Response(endless, { status: 500 });
  assert.equal((await bridge.transcribe({ attachmentId })).success, false);
  assert.ok(taken < 100, 'an answer without an end is left');
});

import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

test('what was said before the recording failed becomes text', async () => {
  const page = await pages.open({ scene: 'frame-search-none' });
  await page.answer('speech:beginRecording', { ok: true, grantId: 'mic_1', maxMs: 60_000 });
  await page.answer('speech:uploadRecording', { success: true, attachmentId: 'a1' });
  await page.answer('speech:transcribe', { success: true, text: 'Which ferry?' });
  await page.evaluate(() => {
    const sound = new AudioContext();
    const silence = () => new MediaStreamAudioDestinationNode(sound).stream;
    const microphone = silence();
    Object.defineProperty(navigator, 'mediaDevices', { value: { getUserMedia: async () => microphone } });
    // No recorder goes on when something else comes in.
    addEventListener('unplugged', () => microphone.addTrack(silence().getAudioTracks()[0]!));
  });
  await page.click({ role: 'button', name: 'Speak' });
  await page.waitFor(() => document.querySelector('.Voice time')?.textContent === '0:01');
  await page.evaluate(() => void dispatchEvent(new Event('unplugged')));
  await page.waitFor(() => document.querySelector('textarea')?.value === 'Which ferry?');
  assert.equal((await page.asked('speech:uploadRecording')).length, 1);
  await page.close();
});

import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

test('what was said before the recording failed becomes text, before what is typed meanwhile', async () => {
  const page = await pages.open({ scene: 'frame-search-none' });
  await page.answer('speech:beginRecording', { ok: true, grantId: 'mic_1', maxMs: 60_000 });
  await page.answer('speech:uploadRecording', { success: true, attachmentId: 'a1' });
  await page.evaluate(() => {
    const said = { success: true, text: 'Which ferry?' } as const;
    fake.answers['speech:transcribe'] = () =>
      new Promise(written => addEventListener('written', () => written(said), { once: true }));
    const sound = new AudioContext();
    const silence = () => new MediaStreamAudioDestinationNode(sound).stream;
    const microphone = silence();
    Object.defineProperty(navigator, 'mediaDevices', { value: { getUserMedia: async () => microphone } });
    // No recorder goes on when something else comes in.
    addEventListener('unplugged', () => microphone.addTrack(silence().getAudioTracks()[0]!));
  });
  await page.type('Hello', 'textarea');
  await page.click({ role: 'button', name: 'Speak' });
  await page.waitFor(() => document.querySelector('.Voice time')?.textContent === '0:01');
  await page.evaluate(() => void dispatchEvent(new Event('unplugged')));
  await page.waitFor(() => fake.asked.some(([channel]) => channel === 'speech:transcribe'));
  await page.type(' The b');
  await page.evaluate(() => void dispatchEvent(new Event('written')));
  await page.waitFor(() => document.querySelector('textarea')?.value === 'Hello Which ferry? The b');
  await page.type('lue one');
  assert.equal(await page.evaluate(() => document.querySelector('textarea')?.value), 'Hello Which ferry? The blue one');
  assert.equal((await page.asked('speech:uploadRecording')).length, 1);
  await page.close();
});

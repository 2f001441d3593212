/** A message that is spoken. The main process opens the microphone, and only for one recording at a time. */
import { encodeBase64 } from '../../shared/base64.ts';
import { losesOnReload } from '../page/busy.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { session } from '../state/stores.ts';

export interface Voice {
  phase: 'idle' | 'starting' | 'recording' | 'writing';
  /** The chat for which it is spoken. */
  chat: string;
  /** When the recording began, by `performance.now`. */
  since: number;
  problem: 'denied' | 'noSound' | 'notWritten' | null;
}
const IDLE: Voice = { phase: 'idle', chat: '', since: 0, problem: null };
export const voice = createStore<Voice>(IDLE);
losesOnReload(() => voice.get().phase !== 'idle');

let stopRecording: (() => void) | null = null;
export const stopVoice = () => stopRecording?.();

/** What the stream gives until it is stopped, or the time is over. */
async function record(stream: MediaStream, maxMs: number): Promise<Blob> {
  const recorder = new MediaRecorder(stream);
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => void pieces.push(data);
  const ended = new Promise(resolve => {
    recorder.onstop = resolve;
    recorder.onerror = resolve;
  });
  const stop = () => void (recorder.state !== 'inactive' && recorder.stop());
  stopRecording = stop;
  const timer = setTimeout(stop, maxMs);
  recorder.start();
  await ended;
  clearTimeout(timer);
  stopRecording = null;
  return new Blob(pieces, { type: recorder.mimeType });
}

async function write(recording: Blob): Promise<string | null> {
  const sent = await ask(
    api.speech.uploadRecording({
      // A recorder also names the codec.
      mimeType: recording.type.split(';')[0]!.trim(),
      contentBase64: encodeBase64(new Uint8Array(await recording.arrayBuffer())),
      idempotencyKey: crypto.randomUUID(),
    }),
  );
  if (isRefusal(sent)) return null;
  const written = await ask(api.speech.transcribe({ attachmentId: sent.attachmentId }));
  return isRefusal(written) ? null : written.text.trim();
}

/** Counts who was signed in: what one person says is never sent in the name of the next. */
let people = 0;
session.onIdentity(() => {
  people++;
  stopVoice();
});
// Whatever takes the microphone away ends the recording.
api.speech.onMicrophoneState(({ phase }) => void (phase === 'idle' && stopVoice()));

/** Resolves with what was said; null when nothing came of it. */
export async function speak(chat: string): Promise<string | null> {
  if (voice.get().phase !== 'idle') return null;
  voice.set({ ...IDLE, chat, phase: 'starting' });
  const end = (problem: Voice['problem'] = null) => {
    voice.set({ ...IDLE, chat, problem });
    return null;
  };
  const speaker = people;
  const isSpeaker = () => speaker === people;
  const grant = await ask(api.speech.beginRecording());
  if (isRefusal(grant)) return end('noSound');
  if (!grant.ok) return end(grant.code === 'speech_os_permission_denied' ? 'denied' : null);
  let recording: Blob;
  try {
    if (!isSpeaker()) return end();
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    try {
      voice.set({ ...IDLE, chat, phase: 'recording', since: performance.now() });
      recording = await record(stream, grant.maxMs);
    } finally {
      for (const track of stream.getTracks()) track.stop();
    }
  } catch {
    return end('noSound');
  } finally {
    void api.speech.endRecording(grant.grantId);
  }
  if (!isSpeaker()) return end();
  if (recording.size === 0) return end('noSound');
  voice.set({ ...IDLE, chat, phase: 'writing' });
  const text = await write(recording);
  if (!isSpeaker()) return end();
  end(text === null ? 'notWritten' : text === '' ? 'noSound' : null);
  return text || null;
}

/** A message that is spoken. The main process opens the microphone, and only for one recording at a time. */
import { encodeBase64 } from '../../shared/base64.ts';
import { systemClock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import { losesOnReload } from '../page/busy.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { carry } from '../state/carried.ts';
import { createStore } from '../state/createStore.ts';

export interface Voice {
  phase: 'idle' | 'starting' | 'recording' | 'writing';
  /** The chat for which it is spoken. */
  chat: string;
  /** When the recording began, by `performance.now`. */
  since: number;
  problem: 'denied' | 'noMicrophone' | 'noSound' | null;
}
const IDLE: Voice = { phase: 'idle', chat: '', since: 0, problem: null };
export const voice = createStore<Voice>(IDLE);

/** What was said for a chat. */
interface Spoken {
  chat: string;
  recording: Blob;
  /** The same each time: Core takes it once. */
  idempotencyKey: string;
  /** Once Core has it. */
  attachmentId: string | null;
}
/** What is not text yet: it waits here, for whoever said it, until it is, or is thrown away. */
export const unwritten = createStore<readonly Spoken[]>([]);
carry(
  'spoken',
  async () => {
    stopVoice();
    // What is being recorded comes to its end.
    while (voice.get().phase === 'recording') await new Promise<void>(changed => void voice.subscribe(changed));
    return unwritten.get();
  },
  spoken => unwritten.set(held => [...spoken, ...held]),
);
losesOnReload(() => voice.get().phase !== 'idle' || unwritten.get().length > 0);
/** Why nothing came of it is nothing to the messages that follow. */
const PROBLEM_MS = 20_000;
voice.subscribe(() => {
  const now = voice.get();
  if (now.problem) systemClock.after(PROBLEM_MS, () => void (voice.get() === now && voice.set(IDLE)));
});
export const throwAway = (chat: string): void => unwritten.set(held => held.filter(one => one.chat !== chat));

/** A new chat has got its conversation: what was said there belongs to it, also while it becomes text. */
export function moveSpoken(from: string, to: string): void {
  voice.set(held => (held.chat === from ? { ...held, chat: to } : held));
  unwritten.set(held => held.map(one => (one.chat === from ? Object.assign(one, { chat: to }) : one)));
}

const listeners = createListeners<[]>();
/** For the button that speaks into the field: it is pressed from elsewhere, too. */
export const onSpeak = listeners.add;
export const startSpeaking = (): void => listeners.tell();

let stopRecording: (() => void) | null = null;
export const stopVoice = () => stopRecording?.();

/** What the stream gives until it is stopped, or the time is over. */
async function record(stream: MediaStream, maxMs: number): Promise<Blob> {
  const recorder = new MediaRecorder(stream);
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => void pieces.push(data);
  // After an error, too: what was recorded by then comes between the two.
  const ended = new Promise(resolve => void (recorder.onstop = resolve));
  const stop = () => void (recorder.state !== 'inactive' && recorder.stop());
  stopRecording = stop;
  const timer = setTimeout(stop, maxMs);
  recorder.start();
  await ended;
  clearTimeout(timer);
  stopRecording = null;
  return new Blob(pieces, { type: recorder.mimeType });
}

/** Null when it could not be turned into text, which may do another time. */
async function write(spoken: Spoken): Promise<string | null> {
  const { recording } = spoken;
  if (spoken.attachmentId === null) {
    const sent = await ask(
      api.speech.uploadRecording({
        // A recorder also names the codec.
        mimeType: recording.type.split(';')[0]!.trim(),
        contentBase64: encodeBase64(new Uint8Array(await recording.arrayBuffer())),
        idempotencyKey: spoken.idempotencyKey,
      }),
    );
    if (isRefusal(sent)) return null;
    spoken.attachmentId = sent.attachmentId;
  }
  const written = await ask(api.speech.transcribe({ attachmentId: spoken.attachmentId }));
  if (!isRefusal(written)) return written.text.trim();
  if (written.status === 404) {
    // Core keeps it for a while only.
    spoken.attachmentId = null;
    spoken.idempotencyKey = crypto.randomUUID();
  }
  return null;
}

// Whatever takes the microphone away ends the recording.
api.speech.onMicrophoneState(({ phase }) => void (phase === 'idle' && stopVoice()));

/** What was said, and for which chat by now; null when nothing came of it. */
export interface Said {
  chat: string;
  text: string | null;
}

export async function speak(chat: string): Promise<Said> {
  if (voice.get().phase !== 'idle') return { chat, text: null };
  voice.set({ ...IDLE, chat, phase: 'starting' });
  const end = (problem: Voice['problem'] = null) => {
    voice.set(held => ({ ...IDLE, chat: held.chat, problem }));
    return { chat, text: null };
  };
  const grant = await ask(api.speech.beginRecording());
  if (isRefusal(grant)) return end('noSound');
  if (!grant.ok) return end(grant.code === 'speech_os_permission_denied' ? 'denied' : null);
  let recording: Blob;
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    try {
      voice.set(held => ({ ...held, phase: 'recording', since: performance.now() }));
      recording = await record(stream, grant.maxMs);
    } finally {
      for (const track of stream.getTracks()) track.stop();
    }
  } catch (error) {
    return end(error instanceof DOMException && error.name === 'NotFoundError' ? 'noMicrophone' : 'noSound');
  } finally {
    void api.speech.endRecording(grant.grantId);
  }
  if (recording.size === 0) return end('noSound');
  const spoken = { chat: voice.get().chat, recording, idempotencyKey: crypto.randomUUID(), attachmentId: null };
  unwritten.set(held => [...held, spoken]);
  return writeDown([spoken]);
}

/** Tries once more with what was said for this chat, in its order. */
export async function writeAgain(chat: string): Promise<Said> {
  if (voice.get().phase !== 'idle') return { chat, text: null };
  voice.set({ ...IDLE, chat });
  return writeDown(unwritten.get().filter(one => one.chat === chat));
}

async function writeDown(all: readonly Spoken[]): Promise<Said> {
  voice.set(({ chat }) => ({ ...IDLE, chat, phase: 'writing' }));
  const texts: string[] = [];
  const done = new Set<Spoken>();
  for (const spoken of all) {
    const text = await write(spoken);
    if (text === null) break;
    done.add(spoken);
    if (text !== '') texts.push(text);
  }
  // All at once: a page that begins anew meanwhile brings along what is in no field yet.
  unwritten.set(held => held.filter(one => !done.has(one)));
  const { chat } = voice.get();
  voice.set({ ...IDLE, chat, problem: done.size === all.length && texts.length === 0 ? 'noSound' : null });
  return { chat, text: texts.length > 0 ? texts.join(' ') : null };
}

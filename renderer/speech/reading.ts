/** Answers read aloud, one at a time. */
import { systemClock } from '../../shared/clock.ts';
import { losesOnReload } from '../page/busy.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';

interface Reading {
  messageId: string | null;
  phase: 'idle' | 'coming' | 'reading' | 'failed';
  /** False for a while once Core has said that it reads nothing. */
  isThere: boolean;
}
export const reading = createStore<Reading>({ messageId: null, phase: 'idle', isThere: true });
losesOnReload(() => ['coming', 'reading'].includes(reading.get().phase));

const AGAIN_MS = 5 * 60_000;
let sound: { context: AudioContext; turn: number } | null = null;
let turns = 0;

export function stopReading() {
  turns++;
  void sound?.context.close();
  sound = null;
  reading.set(held => ({ ...held, messageId: null, phase: 'idle' }));
}

export async function readAloud(conversationId: string, messageId: string) {
  stopReading();
  const turn = turns;
  const isCurrent = () => turn === turns;
  const failed = (isThere = true) => {
    if (isCurrent()) reading.set({ messageId, phase: 'failed', isThere });
  };
  reading.set(held => ({ ...held, messageId, phase: 'coming' }));
  const made = await ask(api.speech.synthesize({ conversationId, messageId }));
  if (isRefusal(made)) {
    const isThere = made.status !== 404;
    // It may only have been away for a moment.
    if (!isThere) systemClock.after(AGAIN_MS, () => reading.set(held => ({ ...held, isThere: true })));
    return failed(isThere);
  }
  if (!isCurrent()) return;
  const audio = await ask(api.speech.audio(made.attachmentId));
  if (!isCurrent()) return;
  if (isRefusal(audio)) return failed();
  // The page may load no sound from anywhere, so it is decoded here.
  const context = new AudioContext();
  sound = { context, turn };
  try {
    const buffer = await context.decodeAudioData(new Uint8Array(audio.bytes).buffer);
    if (!isCurrent()) return;
    const source = context.createBufferSource();
    source.buffer = buffer;
    source.connect(context.destination);
    source.onended = () => void (isCurrent() && stopReading());
    source.start();
    reading.set(held => ({ ...held, phase: 'reading' }));
  } catch {
    failed();
  }
}

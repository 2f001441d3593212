/** Speaking a message, and hearing an answer. */
import { idOrNull, recordOrNull } from './arguments.ts';
import { event } from './group.ts';
import { type Refusal, request } from './request.ts';

/** `armed`: the next recording of the page may begin. */
export type MicrophonePhase = 'idle' | 'armed' | 'recording';

export type MicrophoneRefusal =
  'speech_recording_busy' | 'speech_consent_declined' | 'speech_start_cancelled' | 'speech_os_permission_denied';
export type MicrophoneBeginResult =
  { ok: true; grantId: string; maxMs: number } | { ok: false; code: MicrophoneRefusal; canOpenSettings?: true };

export interface VoiceRecording {
  mimeType: string;
  contentBase64: string;
  idempotencyKey: string;
}

export const speechRequests = {
  /** Only the person's own act outside the page starts a recording: its shortcut, or the system's menu. */
  'speech:beginRecording': request<[], MicrophoneBeginResult>()(),
  'speech:endRecording': request<[grantId: string], { ok: boolean }>()(idOrNull),
  'speech:uploadRecording': request<[recording: VoiceRecording], { success: true; attachmentId: string } | Refusal>()(
    recordOrNull,
  ),
  'speech:transcribe': request<
    [of: { attachmentId: string; modelId?: string }],
    { success: true; text: string } | Refusal
  >()(recordOrNull),
  'speech:synthesize': request<
    [of: { conversationId: string; messageId: string; modelId?: string }],
    { success: true; attachmentId: string } | Refusal
  >()(recordOrNull),
  /** MP3. */
  'speech:audio': request<[attachmentId: string], { success: true; bytes: Uint8Array } | Refusal>()(idOrNull),
};

export const speechEvents = {
  'speech:microphoneState': event<{ phase: MicrophonePhase }>(),
  'speech:shortcut': event<Record<string, never>>(),
};

/** Speaking a message, and hearing an answer. */
import { ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { isBase64 } from '../../shared/base64.ts';
import { exact, optional, type Read, where } from '../../shared/reading/read.ts';
import { like, oneOf, text } from '../../shared/reading/values.ts';
import { idOrNull } from './arguments.ts';
import { event } from './group.ts';
import { plainRequest, type Refusal, refusedWith, request } from './request.ts';

/** `armed`: the next recording of the page may begin. */
export type MicrophonePhase = 'idle' | 'armed' | 'recording';

export type MicrophoneRefusal =
  'speech_recording_busy' | 'speech_consent_declined' | 'speech_start_cancelled' | 'speech_os_permission_denied';
export type MicrophoneBeginResult =
  { ok: true; grantId: string; maxMs: number } | { ok: false; code: MicrophoneRefusal; canOpenSettings?: true };

/** 10 MiB as base64. */
const MAX_BASE64 = 13_981_016;
const id = like(/^[A-Za-z0-9._:-]{1,512}$/);
const attachmentId = like(ATTACHMENT_ID);
const modelId = where(text(160, 3), id => /^[a-z0-9][a-z0-9._-]*\/[a-z0-9][a-z0-9._-]*(?::free)?$/.test(id));

export const speechRecordingRequest = exact({
  mimeType: oneOf(['audio/webm', 'audio/ogg', 'audio/wav', 'audio/mpeg', 'audio/mp4']),
  contentBase64: where(text(MAX_BASE64, 4), isBase64),
  idempotencyKey: id,
});
export type VoiceRecording = Read<typeof speechRecordingRequest>;
export const speechTranscriptionRequest = exact({ attachmentId, modelId: optional(modelId) });
export const speechSynthesisRequest = exact({ conversationId: id, messageId: id, modelId: optional(modelId) });
const invalid = { success: false, code: 'speech_request_invalid' } as const;

export const speechRequests = {
  /** Only the person's own act outside the page starts a recording: its shortcut, or the system's menu. */
  'speech:beginRecording': request<[], MicrophoneBeginResult>()(),
  'speech:endRecording': request<[grantId: string], { ok: boolean }>()(idOrNull),
  'speech:uploadRecording': refusedWith(
    invalid,
    // A recorder names its own type.
    request<[recording: Record<keyof VoiceRecording, string>], { success: true; attachmentId: string } | Refusal>()(
      speechRecordingRequest,
    ),
  ),
  'speech:transcribe': refusedWith(
    invalid,
    plainRequest<{ success: true; text: string } | Refusal>()(speechTranscriptionRequest),
  ),
  'speech:synthesize': refusedWith(
    invalid,
    plainRequest<{ success: true; attachmentId: string } | Refusal>()(speechSynthesisRequest),
  ),
  /** MP3. */
  'speech:audio': request<[attachmentId: string], { success: true; bytes: Uint8Array } | Refusal>()(idOrNull),
};

export const speechEvents = {
  'speech:microphoneState': event<{ phase: MicrophonePhase }>(),
  'speech:shortcut': event<Record<string, never>>(),
};

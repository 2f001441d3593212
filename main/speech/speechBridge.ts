/**
 * Takes recordings to Core and spoken answers back. The page names no address, and each body is made anew.
 * Where an answer holds its text, and the id of its attachment (in the attachment, or beside it), is assumed.
 */
import { ATTACHMENT_ID } from '../../core-contracts/factValues.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../core-contracts/headers.ts';
import { speechRoutes } from '../../core-contracts/speechRoutes.ts';
import { boundedBody, boundedText } from '../../shared/boundedBody.ts';
import { isMp3 } from '../../shared/firstBytes.ts';
import { parsedJson } from '../../shared/json.ts';
import { isRecord, type JsonRecord, own, type Read } from '../../shared/reading/read.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type {
  speechSynthesisRequest,
  speechTranscriptionRequest,
  VoiceRecording,
} from '../../window-contract/requests/speech.ts';

const RECORDINGS: Readonly<Record<VoiceRecording['mimeType'], string>> = {
  'audio/webm': 'webm',
  'audio/ogg': 'ogg',
  'audio/wav': 'wav',
  'audio/mpeg': 'mp3',
  'audio/mp4': 'm4a',
};
export const SPEECH_AUDIO_MAX_BYTES = 10 * 1024 * 1024;
const CODE = /^[A-Za-z0-9_.:@-]{1,160}$/;

const like = (form: RegExp) => (value: unknown) => typeof value === 'string' && form.test(value);

export interface SpeechRequest {
  body: JsonRecord;
  idempotencyKey?: string;
}

export interface SpeechBridgeOptions {
  baseUrl: string;
  userToken(): string;
  fetch?: typeof fetch;
}

const TIMEOUT_MS = 60_000;
const refusal = (code: string): Refusal => ({ success: false, code });

export function createSpeechBridge({ baseUrl, userToken, fetch: get = fetch }: SpeechBridgeOptions) {
  async function ask(path: string, request: SpeechRequest | null): Promise<Response | Refusal> {
    const token = userToken();
    if (token === '') return refusal('speech_sign_in_required');
    try {
      const answer = await get(baseUrl + path, {
        method: request ? 'POST' : 'GET',
        headers: {
          Authorization: `Bearer ${token}`,
          Accept: request ? 'application/json' : 'audio/mpeg',
          ...(request && { 'Content-Type': 'application/json' }),
          ...(request?.idempotencyKey && { [IDEMPOTENCY_KEY_HEADER]: request.idempotencyKey }),
        },
        ...(request && { body: JSON.stringify(request.body) }),
        redirect: 'error',
        signal: AbortSignal.timeout(TIMEOUT_MS),
      });
      return answer.ok ? answer : await refusedBy(answer);
    } catch {
      return refusal('speech_core_unreachable');
    }
  }

  /** Core's JSON answer, when `read` finds in it what was asked for. */
  async function told<Told>(path: string, request: SpeechRequest, read: (body: JsonRecord) => Told | null) {
    const answer = await ask(path, request);
    if (!(answer instanceof Response)) return answer;
    const body = parsedJson(await boundedText(answer).catch(() => ''));
    return (isRecord(body) && read(body)) || refusal('speech_answer_invalid');
  }
  const attachmentIn = (body: JsonRecord) => {
    const attachment = own(body, 'attachment');
    const id = own(body, 'attachmentId') ?? (isRecord(attachment) ? own(attachment, 'attachmentId') : null);
    return like(ATTACHMENT_ID)(id) ? ({ success: true, attachmentId: String(id) } as const) : null;
  };

  return {
    uploadRecording({ mimeType, contentBase64, idempotencyKey }: VoiceRecording) {
      const fileName = `voice.${RECORDINGS[mimeType]}`;
      const of = { conversationId: 'veskbrell-voice-input', fileName, mimeType, kind: 'user_audio_attachment' };
      return told(speechRoutes.upload.path(), { body: { ...of, contentBase64 }, idempotencyKey }, attachmentIn);
    },
    transcribe: (body: Read<typeof speechTranscriptionRequest>) =>
      told(speechRoutes.transcribe.path(), { body }, body => {
        const text = own(body, 'text');
        return typeof text === 'string' ? ({ success: true, text } as const) : null;
      }),
    synthesize: (body: Read<typeof speechSynthesisRequest>) =>
      told(speechRoutes.synthesize.path(), { body }, attachmentIn),
    async audio(attachmentId: unknown): Promise<{ success: true; bytes: Uint8Array } | Refusal> {
      if (!like(ATTACHMENT_ID)(attachmentId)) return refusal('speech_request_invalid');
      const answer = await ask(speechRoutes.audio.path({ attachmentId: String(attachmentId) }), null);
      if (!(answer instanceof Response)) return answer;
      const bytes = await boundedBody(answer, { max: SPEECH_AUDIO_MAX_BYTES }).catch(() => null);
      return bytes && isMp3(bytes) ? { success: true, bytes } : refusal('speech_audio_invalid');
    },
  };
}

async function refusedBy(answer: Response): Promise<Refusal> {
  const body = parsedJson(await boundedText(answer).catch(() => ''));
  const error = isRecord(body) ? own(body, 'error') : null;
  const code = isRecord(body) ? (own(body, 'code') ?? (isRecord(error) ? own(error, 'code') : null)) : null;
  const wait = answer.headers.get('retry-after') ?? '';
  const seconds = /^[1-9]\d{0,3}$/.test(wait) && Number(wait) <= 3600 ? Number(wait) : null;
  return {
    success: false,
    status: answer.status,
    code: like(CODE)(code) ? String(code) : 'speech_refused',
    ...(seconds && { retryAfterMs: seconds * 1000 }),
  };
}

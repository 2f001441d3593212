/** Voice input and reading aloud. What is heard and said here is always the same. */
import { speechRoutes } from '../../../core-contracts/speechRoutes.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';

const SAID = { en: 'Which ferry leaves after nine?', zh: '九点以后是哪班船？' };

/** Frames of 26 ms, in which nothing is to be heard. */
function silence(seconds: number): Uint8Array {
  const frame = new Uint8Array(417);
  frame.set([0xff, 0xfb, 0x90, 0xc4]);
  const frames = Math.ceil(seconds / 0.026_122);
  const bytes = new Uint8Array(frame.length * frames);
  for (let at = 0; at < frames; at++) bytes.set(frame, at * frame.length);
  return bytes;
}

export function speechHandlers({ accounts, records, clock }: Core) {
  const recordings = records.listed<{ userId: string; byteLength: number }>('speech-recordings');
  const spoken = records.listed<{ userId: string; seconds: number }>('speech-answers');
  return serve(speechRoutes, accounts.signedIn, {
    upload({ account, body }) {
      if (body['kind'] !== 'user_audio_attachment') return refuse(400, 'attachment_kind_invalid', 'Not a recording.');
      const attachmentId = hex('assistant_attachment');
      const byteLength = Buffer.from(String(body['contentBase64']), 'base64').length;
      recordings.put(attachmentId, { userId: account.userId, byteLength });
      const { fileName, mimeType, kind, conversationId } = body;
      const createdAt = iso(clock.now());
      return ok({ attachment: { attachmentId, conversationId, kind, fileName, mimeType, byteLength, createdAt } });
    },
    transcribe({ account, body, headers }) {
      const recording = recordings.get(String(body['attachmentId']));
      if (recording?.userId !== account.userId) return notFound('recording');
      return ok({ text: String(headers['accept-language'] ?? '').startsWith('zh') ? SAID.zh : SAID.en });
    },
    synthesize({ account }) {
      const attachmentId = hex('assistant_attachment');
      spoken.put(attachmentId, { userId: account.userId, seconds: 4 });
      return ok({ attachmentId });
    },
    audio({ account, values }) {
      const answer = spoken.get(values.attachmentId);
      if (answer?.userId !== account.userId) return notFound('recording');
      return new Reply(200, silence(answer.seconds), { 'content-type': 'audio/mpeg' });
    },
  });
}

import { routes } from './routes.ts';

/** Voice input and reading aloud. */
export const speechRoutes = routes('gateway', {
  upload: { methods: ['POST'], path: '/v1/chat/attachments' },
  transcribe: { methods: ['POST'], path: '/v1/speech/transcriptions' },
  synthesize: { methods: ['POST'], path: '/v1/speech/syntheses' },
  audio: { methods: ['GET'], path: '/v1/speech/audio/:attachmentId' },
});

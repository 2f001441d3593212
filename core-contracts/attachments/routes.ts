import { routes } from '../routes.ts';
import { ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS } from './cloudParse.ts';

export const attachmentRoutes = routes('bff', {
  register: { methods: ['POST'], path: '/api/chat/attachments' },
  registerDeviceLocal: { methods: ['POST'], path: '/api/chat/attachments/device-local' },
  get: { methods: ['GET'], path: '/api/chat/attachments/:attachmentId' },
  delete: {
    methods: ['DELETE'],
    path: '/api/chat/attachments/:attachmentId',
    needs: { conversationId: /^[A-Za-z0-9._:-]{1,512}$/ },
  },
  /** The bytes as they are. */
  content: { methods: ['GET'], path: '/api/chat/attachments/:attachmentId/content' }, // assumed
  poster: { methods: ['GET'], path: '/api/chat/attachments/:attachmentId/poster' },
  cloudParseConsent: { methods: ['POST', 'DELETE'], path: '/api/chat/attachments/:attachmentId/cloud-parse-consent' },
  conversationCloudParseConsent: {
    methods: ['DELETE'],
    path: '/api/chat/conversations/:conversationId/cloud-parse-consent',
    query: { format: new RegExp(`^(?:${ASSISTANT_ATTACHMENT_CLOUD_PARSE_FORMATS.join('|')})$`) },
  },
  conversationCloudParseState: {
    methods: ['GET'],
    path: '/api/chat/conversations/:conversationId/cloud-parse-state',
  },
  dataHandling: { methods: ['GET'], path: '/api/chat/conversations/:conversationId/data-handling' },
  /** Which device reads the documents of a conversation. */
  reader: { methods: ['PUT'], path: '/api/chat/conversations/:conversationId/attachment-reader' },
  limits: { methods: ['GET'], path: '/api/chat/attachment-limits' },
  startUpload: { methods: ['POST'], path: '/api/chat/attachment-uploads' },
  upload: { methods: ['GET'], path: '/api/chat/attachment-uploads/:uploadId' },
  uploadContent: { methods: ['PUT'], path: '/api/chat/attachment-uploads/:uploadId/content' },
});

/** Whether a conversation may be steered from elsewhere: its own switch, below that of the whole computer. */
import { routes } from '../routes.ts';

export const REMOTE_CONTROL_THREAD_CHANNELS = {
  get: 'remoteControl:getThread',
  set: 'remoteControl:setThread',
} as const;
export const REMOTE_CONTROL_THREAD_UNAVAILABLE_CODE = 'remote_control_thread_unavailable';

export const remoteControlRoutes = routes('bff', {
  list: {
    methods: ['GET'],
    path: '/api/remote-control/threads',
    query: { conversationId: /^[A-Za-z0-9_.:-]{1,128}$/ },
  },
  change: { methods: ['PUT'], path: '/api/remote-control/threads/:conversationId' },
});

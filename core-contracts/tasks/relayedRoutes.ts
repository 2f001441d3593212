import { wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

export const VESKBRELL_DESKTOP_ROUTINE_TARGET = 'veskbrell_desktop';

export const routineRoutes = routes('gateway', {
  list: {
    methods: ['GET'],
    path: '/v1/routines',
    needs: { target: VESKBRELL_DESKTOP_ROUTINE_TARGET, includeArchived: 'false', limit: '100' },
  },
  create: { methods: ['POST'], path: '/v1/routines' },
  routine: { methods: ['PATCH', 'DELETE'], path: '/v1/routines/:routineId' },
  resume: { methods: ['POST'], path: '/v1/routines/:routineId/resume' },
  pause: { methods: ['POST'], path: '/v1/routines/:routineId/pause' },
  runNow: { methods: ['POST'], path: '/v1/routines/:routineId/run-now' },
});

export const continuityRoutes = routes('bff', {
  status: { methods: ['GET'], path: '/api/continuity/status' },
  create: { methods: ['POST'], path: '/api/continuity/handoffs' },
  claim: { methods: ['POST'], path: '/api/continuity/handoffs/:handoffId/claim' },
});

export const browserCompanionRoutes = routes('bff', {
  list: { methods: ['GET'], path: '/api/browser-agents', query: { limit: wholeNumber } },
  create: { methods: ['POST'], path: '/api/browser-dispatches' },
  get: { methods: ['GET'], path: '/api/browser-dispatches/:browserDispatchId' },
});

/** What a page may ask of Core about deciding by itself: these routes, with bodies made anew from what is known. */
import { CATALOG_MODEL_ID } from '../../core-contracts/account/modelValues.ts';
import { permissionAutoRoutes } from '../../core-contracts/approvals/permissionAutoRoutes.ts';
import { RUN_PERMISSION_MODES } from '../../core-contracts/run-stream/runCreate.ts';
import { exact, nullable } from '../../shared/reading/read.ts';
import { like, oneOf } from '../../shared/reading/values.ts';
import { requestsOf } from '../shared/core-requests/routeTable.ts';

const mode = oneOf(RUN_PERMISSION_MODES);
const model = nullable(like(CATALOG_MODEL_ID, 200));

/** Throws the code of a refusal. */
export const normalizePermissionAutoRequest = requestsOf({
  area: 'permission_auto',
  routes: Object.values(permissionAutoRoutes),
  bodies: {
    settings: { PUT: exact({ defaultMode: mode, judgeModelId: model }) },
    browserDecision: { PUT: exact({ browserDecisionModelId: model }) },
    mode: { PUT: exact({ mode }) },
    undo: { POST: body => exact({})(body ?? {}) },
  },
});

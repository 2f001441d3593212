/** What a request can ask for, and what engines can provide. */
import { hiddenVisibilityAll } from './productForms.ts';

/** Best first. */
const AVAILABILITY_STATES = ['verified', 'partial', 'stub', 'unavailable'] as const;
export type AvailabilityState = (typeof AVAILABILITY_STATES)[number];

export type NodeKind = 'cloud_runtime' | 'web_workbench' | 'desktop' | 'ios' | 'android' | 'remote_worker';
const DEFAULT_NODE_KINDS: readonly NodeKind[] = Object.freeze(['cloud_runtime', 'web_workbench', 'desktop']);

export interface OperationDraft {
  operationId: string;
  displayName: string;
  domain: string;
  risk?: string;
  successKind: string;
  requiredCapabilities: readonly string[];
  optionalCapabilities?: readonly string[];
  eligibleNodeKinds?: readonly NodeKind[];
  forbiddenNodeKinds?: readonly NodeKind[];
  forbiddenFallbacks?: readonly string[];
}

/** The row of an operation that is planned, and not yet promoted. */
export const stubOperation = (draft: OperationDraft) => ({
  operationId: draft.operationId,
  displayName: draft.displayName,
  domain: draft.domain,
  risk: draft.risk ?? 'low',
  successKind: draft.successKind,
  requiredCapabilities: draft.requiredCapabilities,
  optionalCapabilities: draft.optionalCapabilities ?? [],
  eligibleNodeKinds: draft.eligibleNodeKinds ?? DEFAULT_NODE_KINDS,
  forbiddenNodeKinds: draft.forbiddenNodeKinds ?? [],
  verifierRequired: true as const,
  forbiddenFallbacks: draft.forbiddenFallbacks ?? ['prose_only_artifact_claim'],
  productVisibility: (['veskline_web', 'veskbrell_web'] as const).map(productForm => ({
    productForm,
    visibility: 'available' as const,
  })),
  availabilityState: 'stub' as const,
  notes:
    'Phase 6b scaffolded stub. Full envelope (visibility matrix, eligible/forbidden nodes, forbidden fallbacks) lands in Phase 7 promotion.',
});

/** What an engine provides, as a capability. */
export const registryEngineEntry = (id: string, displayName: string, availabilityState: AvailabilityState) => ({
  capabilityId: id,
  displayName,
  domain: 'engine' as const,
  availabilityState,
  nodeBindings: DEFAULT_NODE_KINDS.map(nodeKind => ({ nodeKind, availabilityState })),
  toolBindings: [],
  skillBindings: [],
  mcpBindings: [],
  modelBindings: [],
  engineBindings: [],
  permissionPolicy: { permissionClass: 'cloud_write', highRiskConfirmation: false, userTakeoverRequired: false },
  receiptPolicy: { userVisibleReceiptRequired: false, allowsInternalReceipts: true },
  acceptanceBinding: [],
  productVisibility: hiddenVisibilityAll,
  notes: `Capability row for engine '${id}'. See engines for the engine envelope.`,
});

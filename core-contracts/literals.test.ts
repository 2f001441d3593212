// What peers rely on letter for letter, typed out here and never taken from the tables.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  accountGatewayRoutes,
  accountRoutes,
  adminAuthRoutes,
  authRoutes,
  modelRoutes,
  webAuthRoutes,
} from './account/routes.ts';
import * as account from './account/values.ts';
import { artifactRoutes } from './artifacts/routes.ts';
import { attachmentRoutes } from './attachments/routes.ts';
import { commandRoutes } from './commands/routes.ts';
import { conversationRoutes, subtaskRoutes } from './conversations/routes.ts';
import { deviceBffRoutes, deviceRoutes, signedDeviceRoutes } from './device-node/routes.ts';
import * as signed from './device-node/signedTexts.ts';
import * as device from './device-node/values.ts';
import * as headers from './headers.ts';
import { hubRoutes } from './hub/routes.ts';
import type { AnyRoute } from './routes.ts';
import { runGatewayRoutes, runRoutes } from './run-stream/routes.ts';
import { RUN_STREAM_HEADERS } from './run-stream/values.ts';
import { localRunnerRoutes } from './runner/routes.ts';
import { agentTaskRoutes } from './tasks/routes.ts';

const hex = 'abcdef0123456789abcdef0123456789';

test('every literal request is served by its route', () => {
  const requests: [AnyRoute, string][] = [
    [attachmentRoutes.register, 'bff POST /api/chat/attachments'],
    [attachmentRoutes.get, 'bff GET /api/chat/attachments/a1'],
    [attachmentRoutes.delete, 'bff DELETE /api/chat/attachments/a1?conversationId=c1'],
    [attachmentRoutes.cloudParseConsent, 'bff POST /api/chat/attachments/a1/cloud-parse-consent'],
    [attachmentRoutes.dataHandling, 'bff GET /api/chat/conversations/c1/data-handling'],
    [attachmentRoutes.limits, 'bff GET /api/chat/attachment-limits'],
    [attachmentRoutes.startUpload, 'bff POST /api/chat/attachment-uploads'],
    [attachmentRoutes.uploadContent, 'bff PUT /api/chat/attachment-uploads/u1/content'],

    [artifactRoutes.version, 'bff GET /api/artifacts/a1/versions/v1'],

    [runRoutes.create, 'bff POST /api/chat/runs'],
    [runRoutes.get, 'bff GET /api/chat/runs/r1'],
    [runRoutes.cancel, 'bff POST /api/chat/runs/r1/cancel'],
    [runRoutes.events, 'bff GET /api/chat/runs/r1/events?afterSeq=41'],
    [runRoutes.stream, 'bff GET /api/chat/runs/r1/stream?afterSeq=41'],
    [runRoutes.textSegments, 'bff GET /api/chat/runs/r1/text-segments?after=64&limit=64'],
    [runRoutes.mediaGeneration, 'bff GET /api/chat/runs/r1/media-generation'],
    [runRoutes.kernelToolCalls, 'bff GET /api/chat/runs/r1/kernel-tool-calls'],
    [runRoutes.kernelProvenance, 'bff GET /api/chat/runs/r1/kernel-provenance'],
    [runRoutes.browserPlane, 'bff POST /api/chat/runs/r1/browser-plane'],
    [runRoutes.statusLine, 'bff GET /api/chat/runs/r1/status-line'],
    [runRoutes.greeting, 'bff GET /api/chat/status-line/greeting?area=vesk&lang=en'],
    [runRoutes.evidenceList, 'bff DELETE /api/chat/runs/r1/evidence'],
    [runRoutes.evidence, `bff GET /api/chat/runs/r1/evidence/runner_evidence_${hex}?variant=thumbnail`],
    [runRoutes.uiComponentExport, 'bff POST /api/chat/runs/r1/ui-components/i1/export'],
    [runRoutes.uiComponentExports, 'bff GET /api/chat/runs/r1/ui-components/i1/exports'],
    [runGatewayRoutes.artifacts, 'gateway GET /v1/runtime/runs/r1/artifacts'],

    [runGatewayRoutes.toolOutput, 'gateway GET /v1/chat/runs/r1/tool-output?afterSeq=3'],

    [conversationRoutes.create, 'bff POST /api/conversations'],
    [conversationRoutes.list, 'bff GET /api/conversations?limit=100'],
    [conversationRoutes.list, `bff GET /api/conversations?placement=device%3Adevice_node_${hex}&limit=100`],
    [conversationRoutes.list, 'bff GET /api/conversations?placement=cloud'],
    [conversationRoutes.delete, 'bff DELETE /api/conversations/c1'],
    [conversationRoutes.metadata, 'bff PATCH /api/conversations/c1/metadata'],
    [conversationRoutes.hydrate, 'bff GET /api/conversations/c1/hydrate?mode=initial&messageLimit=50'],
    [
      conversationRoutes.messages,
      'bff GET /api/conversations/c1/messages?source=core&beforeConversationSeq=7&limit=50',
    ],
    [conversationRoutes.lastSeen, 'bff PUT /api/conversations/c1/last-seen'],
    [conversationRoutes.carryOver, 'bff POST /api/conversations/c1/carry-over'],
    [conversationRoutes.deviceQueue, 'bff GET /api/conversations/c1/device-queue'],
    [conversationRoutes.deviceQueueClaim, `bff POST /api/conversations/c1/device-queue/sq_${hex}/claim`],
    [conversationRoutes.deviceQueueEntry, `bff DELETE /api/conversations/c1/device-queue/sq_${hex}`],
    [conversationRoutes.groups, 'bff GET /api/session-groups'],
    [subtaskRoutes.interject, 'gateway POST /v2/assistant/conversations/c1/interject'],
    [subtaskRoutes.interjections, 'gateway GET /v2/assistant/conversations/c1/interjections'],
    [subtaskRoutes.subtask, `gateway GET /v2/assistant/subtasks/stask_${hex}`],

    [authRoutes.ssoProviders, 'gateway GET /v1/auth/sso/providers'],
    [authRoutes.deviceCodeStart, 'gateway POST /v1/auth/device-code/start'],
    [authRoutes.deviceCodeExchange, 'gateway POST /v1/auth/device-code/exchange'],
    [authRoutes.login, 'gateway POST /v1/auth/login'],
    [authRoutes.register, 'gateway POST /v1/auth/register'],
    [authRoutes.logout, 'gateway POST /v1/auth/logout'],
    [authRoutes.logoutAll, 'gateway POST /v1/auth/logout-all'],
    [authRoutes.sessions, 'gateway GET /v1/auth/sessions'],
    [authRoutes.session, `gateway DELETE /v1/auth/sessions/psess_${hex}`],
    [webAuthRoutes.login, 'bff POST /api/auth/login'],
    [webAuthRoutes.session, `bff DELETE /api/auth/sessions/psess_${hex}`],
    [webAuthRoutes.profile, 'bff GET /api/auth/profile'],
    [
      webAuthRoutes.providerConfig,
      'bff GET /api/auth/google/config?return_to=veskbrell%3A%2F%2Fauth%2Fcallback%3Fstate%3Dx&invite_code=AB-12&admin_step_up=1',
    ],
    [accountRoutes.productContext, 'bff GET /api/product-context'],
    [accountRoutes.serviceProfile, 'bff GET /api/core/service-profile'],
    [accountRoutes.userPool, 'bff GET /api/account/user-pool'],
    [accountRoutes.rateStatus, 'bff GET /api/rate-status'],
    [accountRoutes.creditAccount, 'bff GET /api/credits/account'],
    [accountRoutes.creditBalance, 'bff GET /api/credits/balance'],
    [accountRoutes.creditPackages, 'bff GET /api/credits/packages'],
    [accountRoutes.creditTransactions, 'bff GET /api/credits/transactions?limit=200'],
    [accountRoutes.topUp, 'bff POST /api/credits/topup'],
    [accountRoutes.planCheckout, 'bff POST /api/credits/subscriptions/checkout'],
    [accountRoutes.billingPortal, 'bff POST /api/credits/subscriptions/portal'],
    [accountGatewayRoutes.insights, 'gateway GET /v1/user-insights/hydrate?days=365'],
    [accountGatewayRoutes.insightsTimezone, 'gateway PATCH /v1/user-insights/profile/timezone'],
    [accountGatewayRoutes.report, 'gateway POST /v1/reports'],
    [accountGatewayRoutes.ownReports, 'gateway GET /v1/reports/mine'],
    [modelRoutes.current, 'bff GET /api/model-routing/current'],
    [modelRoutes.options, 'bff GET /api/model-routing/options?catalog=v2&overrides=v1'],
    [modelRoutes.options, 'bff GET /api/model-routing/options'],
    [modelRoutes.availability, 'bff GET /api/model-routing/availability?limit=200'],
    [adminAuthRoutes.login, 'bff POST /api/admin/auth/login'],

    [deviceRoutes.register, 'gateway POST /api/user/devices/register'],
    [deviceRoutes.heartbeat, 'gateway POST /api/user/devices/d1/heartbeat'],
    [deviceRoutes.rendererOrigin, 'gateway GET /v1/artifact-preview/renderer'],
    [deviceRoutes.workspaceHydrate, `gateway GET /v1/project-workspaces/workspace_project_${hex}/hydrate`],
    [
      deviceRoutes.workspaceFile,
      `gateway GET /v1/project-workspaces/workspace_project_${hex}/files/workspace_file_${hex}/content?fileVersionId=workspace_file_version_${hex}`,
    ],
    [deviceBffRoutes.heartbeat, 'bff POST /api/user/devices/d1/heartbeat'],
    [deviceBffRoutes.unlink, 'bff DELETE /api/user/devices/d1'],
    [deviceBffRoutes.remoteApprovalKey, 'bff GET /api/remote-control/approval-key'],
    [deviceBffRoutes.queueSummary, `bff GET /api/local-runner/nodes/device_node_${hex}/device-queue/summary`],
    [signedDeviceRoutes.claim, 'gateway POST /v2/device-nodes/desktop/claim'],
    [signedDeviceRoutes.taskHeartbeat, 'gateway POST /v2/device-nodes/desktop/tasks/t1/heartbeat'],
    [signedDeviceRoutes.taskComplete, 'gateway POST /v2/device-nodes/desktop/tasks/t1/complete'],
    [signedDeviceRoutes.taskFail, 'gateway POST /v2/device-nodes/desktop/tasks/t1/fail'],
    [signedDeviceRoutes.controlClaim, 'gateway POST /v2/device-nodes/desktop/control/claim'],
    [signedDeviceRoutes.controlComplete, 'gateway POST /v2/device-nodes/desktop/control/tasks/t1/complete'],
    [signedDeviceRoutes.controlGrant, 'gateway PUT /v2/device-nodes/desktop/control-grant'],
    [signedDeviceRoutes.vaultClaim, 'gateway POST /v2/device-nodes/desktop/vault/claim'],
    [signedDeviceRoutes.importFolder, 'gateway POST /v1/project-workspaces/local-folder-imports'],
    [
      signedDeviceRoutes.importFolderAgain,
      `gateway POST /v1/project-workspaces/workspace_project_${hex}/local-folder-imports`,
    ],

    [agentTaskRoutes.ofRun, 'bff GET /api/chat/runs/r1/agent-task'],
    [agentTaskRoutes.budget, 'bff POST /api/chat/runs/r1/agent-task/budget'],
    [agentTaskRoutes.list, 'bff GET /api/chat/agent-tasks?limit=100'],
    [agentTaskRoutes.get, 'bff GET /api/chat/agent-tasks/t1'],
    [agentTaskRoutes.confirm, `bff POST /api/chat/agent-tasks/t1/confirmations/agent_tool_call_${hex}`],
    [agentTaskRoutes.crossChatConfirmations, 'bff GET /api/chat/cross-chat/confirmations?state=pending&limit=50'],
    [agentTaskRoutes.backgroundTasks, 'bff GET /api/chat/conversations/c1/background-tasks'],
    [agentTaskRoutes.continuousTask, `bff GET /api/chat/continuous-tasks/ctask_${hex}`],
    [agentTaskRoutes.continuousTaskControl, `bff POST /api/chat/continuous-tasks/ctask_${hex}/control`],
    [agentTaskRoutes.continuousTaskInterject, `bff POST /api/chat/continuous-tasks/ctask_${hex}/interject`],
    [agentTaskRoutes.notifications, 'bff GET /api/notifications?limit=50'],
    [agentTaskRoutes.notificationRead, 'bff POST /api/notifications/n1/read'],

    [localRunnerRoutes.files, 'bff GET /api/local-runner/bindings/b1/files?path=src'],
    [localRunnerRoutes.fileWrite, 'bff POST /api/local-runner/bindings/b1/files/write'],
    [localRunnerRoutes.projectUpdate, 'bff POST /api/local-runner/bindings/b1/project-updates'],
    [localRunnerRoutes.projectUpdatePoll, 'bff GET /api/local-runner/bindings/b1/project-updates/p1?waitMs=20000'],
    [localRunnerRoutes.run, 'bff GET /api/local-runner/runs/r1'],
    [localRunnerRoutes.clarification, 'bff POST /api/local-runner/runs/r1/clarification'],
    [localRunnerRoutes.decision, 'bff POST /api/local-runner/runs/r1/decision'],
    [localRunnerRoutes.observe, 'bff POST /api/local-runner/nodes/n1/observe/list_apps'],
    [localRunnerRoutes.control, 'bff POST /api/local-runner/nodes/n1/control/open_app'],
    [localRunnerRoutes.controlCall, 'bff GET /api/local-runner/nodes/n1/control/calls/c1?waitMs=1000'],
    [localRunnerRoutes.nodeStatus, 'bff GET /api/local-runner/nodes/n1/status'],
    [localRunnerRoutes.appAccess, 'bff GET /api/local-runner/app-access?limit=100'],

    [commandRoutes.editPlan, 'gateway POST /v1/commands/edit/plan'],
    [commandRoutes.checkpointRestore, 'gateway POST /v1/commands/checkpoint/restore'],
    [commandRoutes.confirm, `gateway POST /v1/commands/command_${hex}/confirm`],
    [commandRoutes.hydrate, `gateway GET /v1/commands/command_${hex}/hydrate`],
    [commandRoutes.decide, `gateway POST /v1/commands/pending-confirmations/device_confirmation_x/decision`],
    [hubRoutes.browserUrlPolicy, 'gateway GET /v1/browser/url-policy'],
    [hubRoutes.decideMemoryCandidates, 'gateway POST /v1/memory/candidates/decide'],
  ];
  for (const [route, request] of requests) {
    const [side, method, path] = request.split(' ');
    assert.equal(route.side, side, request);
    assert.ok(route.accepts(path, method), request);
    // Written again from what was read, it is the same request.
    assert.equal(route.pathOrNull(route.read(path)!), path, request);
  }
});

test('headers', () => {
  assert.deepEqual(Object.values(headers.DEVICE_SIGNATURE_HEADERS), [
    'X-Vesk-Desktop-Device-Id',
    'X-Vesk-Desktop-Device-Token',
    'X-Vesk-Desktop-Signed-At',
    'X-Vesk-Desktop-Nonce',
    'X-Vesk-Desktop-Signature',
  ]);
  assert.deepEqual(
    [
      headers.CLIENT_CONTRACT_HEADER,
      headers.NAMED_AGENT_HEADER,
      headers.IDEMPOTENCY_KEY_HEADER,
      headers.DESKTOP_CLIENT_ID_HEADER,
      headers.PRODUCT_FORM_HEADER,
      headers.DEVICE_MODEL_HEADER,
      headers.ADMIN_TOKEN_HEADER,
      headers.PENDING_SOURCES_HEADER,
    ],
    [
      'X-Vesk-Client-Contract',
      'X-Vesk-Id',
      'Idempotency-Key',
      'X-Korrant-Client-Id',
      'X-Korrant-Product-Form',
      'X-Vesk-Device-Model',
      'X-Vesk-Admin-Token',
      'x-vesk-pending-sources',
    ],
  );
  const { thinkingSummary, replySegments, uiStream, toolOutput, textSegments } = RUN_STREAM_HEADERS;
  assert.deepEqual(
    [thinkingSummary, replySegments, uiStream, toolOutput, textSegments].map(it => `${it.name}: ${it.value}`),
    [
      'X-Vesk-Thinking-Summary: v1',
      'X-Vesk-Reply-Segments: v1',
      'X-Vesk-Ui-Stream: compile-v1',
      'X-Vesk-Tool-Output: v1',
      'X-Vesk-Text-Segments: extended',
    ],
  );
});

test('what the device key signs', () => {
  const of = { deviceId: 'dev', userId: 'user', conversationId: 'conv', signedAtMs: 1700000000000, nonce: 'nonce' };
  const texts = {
    auth: signed.buildDeviceAuthPayload({
      ...of,
      clientId: 'c',
      clientMode: 'desktop',
      role: 'node',
      scopes: ['a', 'b'],
    }),
    registration: signed.buildDeviceRegistrationProofPayload(of),
    request: signed.buildDesktopDeviceRequestProofPayload({
      ...of,
      method: 'post',
      path: '/p?q=1',
      bodyDigest: 'digest',
    }),
    approval: signed.buildNativeApprovalPayloadV1({
      ...of,
      reviewKind: 'kind',
      reviewId: 'id',
      reviewDigest: 'digest',
    }),
    thread: signed.buildRemoteControlThreadPayloadV1({ ...of, enabled: 'true' }),
    origin: signed.buildChatOriginAttestationPayloadV1({
      ...of,
      runId: 'run',
      clientMessageId: 'message',
      idempotencyKey: 'key',
      attachmentsDigest: 'digest',
    }),
    rotation: signed.remoteApprovalKeyRotationPayload({
      fromKeyId: 'from',
      toKeyId: 'to',
      toPublicKey: 'public',
      issuedAt: '2026-01-01T00:00:00Z',
    }),
  };
  assert.deepEqual(texts, {
    auth: 'v2|dev|c|desktop|node|a,b|1700000000000||nonce',
    registration: 'vesk-device-register-v1|dev|nonce|1700000000000',
    request: 'vesk-desktop-device-request-v1|dev|POST|/p?q=1|digest|1700000000000|nonce',
    approval: 'vesk-native-approval-v1|approve|dev|user|kind|id|digest|1700000000000|nonce',
    thread: 'vesk-remote-control-thread-v1|dev|user|conv|off|1700000000000|nonce',
    origin: 'vesk-chat-origin-v1|dev|user|conv|run|message|key|digest|1700000000000|nonce',
    rotation: 'vesk-remote-approval-key-rotation-v1|from|to|public|2026-01-01T00:00:00Z',
  });
  const lengths = Object.values(texts).map(text => text!.indexOf('|'));
  assert.deepEqual(lengths, [2, 23, 30, 23, 29, 19, 36]);
  assert.equal(signed.buildRemoteControlThreadPayloadV1({ ...of, conversationId: 'a|b', enabled: true }), null);
  assert.equal(signed.buildRemoteControlThreadPayloadV1({ ...of, userId: '', enabled: true }), null);
  assert.equal(
    signed.chatOriginAttachmentsMaterialV1([
      { attachmentId: 'b', contentHash: '2' },
      { attachmentId: 'a', contentHash: '1' },
    ]),
    'b:2\na:1',
  );
});

test('codes and ids', () => {
  assert.equal(device.DESKTOP_CLAIM_INVALID_CODE, 'device_task_v2_claim_invalid');
  assert.equal(device.DEVICE_LEASE_STALE_CODE, 'device_node_lease_stale');
  assert.equal(device.REMOTE_APPROVAL_KEY_UNAVAILABLE_CODE, 'remote_approval_key_unavailable');
  assert.equal(device.ARTIFACT_PREVIEW_RENDERER_TYPE, 'vesk_core.artifact_preview_renderer.v1');
  assert.equal(account.TOKEN_REVOKED_CODE, 'auth_token_revoked');
  assert.equal(account.DESKTOP_CLIENT_ID, 'veskbrell-desktop');
  assert.match(`${device.DEVICE_TOKEN_PREFIX}${'A'.repeat(43)}`, device.DEVICE_TOKEN);
  assert.match(device.DESKTOP_DEVICE_OWNER_CONFLICT_CODE, /owner_conflict/);
  assert.match(`dlr_${hex}`, account.DEVICE_CODE_REQUEST_ID);
});

/** Letters, digits and `. _ : -`, as Core and this device write most of their ids. */
const plain = (max: number) => new RegExp(`^[A-Za-z0-9._:-]{1,${max}}$`);

/** A fixed prefix and lower-case hexadecimal digits, such as `command_` and 32 of them. */
export const hexId = (prefix: string, digits = 32) => new RegExp(`^${prefix}_[a-f0-9]{${digits}}$`);

/** The forms of the ids that stand in paths, by the name that the route tables give them. */
export const ID_FORMS = {
  agentDecisionId: plain(512),
  agentSourceId: plain(512),
  appCapabilityGroup: plain(120),
  approvalReviewId: plain(512),
  approvalReviewKind: /^[a-z][a-z0-9_]{0,63}$/,
  artifactId: plain(512),
  artifactVersionId: plain(512),
  attachmentId: plain(512),
  bindingId: plain(512),
  browserDispatchId: plain(512),
  browserGrantId: hexId('browser_grant'),
  browserHostId: hexId('browser_host'),
  callId: plain(512),
  changesetId: hexId('workspace_changeset'),
  /** Of a skill in Core's catalog. */
  capabilityId: /^[A-Za-z0-9_.:@-]{1,512}$/,
  commandId: hexId('command'),
  componentId: plain(512),
  consentId: plain(512),
  contentReportId: hexId('crp'),
  continuousTaskId: hexId('ctask'),
  conversationId: plain(512),
  conversionId: plain(512),
  contactId: hexId('vesk_contact'),
  crossChatConfirmationId: plain(512),
  crossChatRuleId: plain(512),
  delegationId: plain(512),
  deliveryGrantId: hexId('delivery_grant'),
  deliveryToken: /^[A-Za-z0-9_-]{43}$/,
  /** Of a device, not of its node: the SHA-256 of the raw public key. */
  deviceId: plain(200),
  evidenceRef: /^(?:runner_evidence|browser_attachment|device_attachment)_[a-f0-9]{32}$/,
  /** Of a browser session, as are `sessionId` and `tabId`. */
  fileId: hexId('browser_file'),
  fileEnginePack: /^(?:office|ebook|pandoc|imaging-extra|hwp|cad-dwg|postscript|ocr|archive-extra)$/,
  handoffId: plain(512),
  knowledgeNodeId: hexId('kg_node'),
  /** The run of a Local Runner, as the relay names it. */
  localRunId: plain(128),
  longTaskToolId: /^(?:web\.read_public|skill\.run|mcp\.call|device\.request_action)$/,
  mcpConfirmationId: plain(200),
  /** Of a value that Core keeps; those of a keychain never leave their computer. */
  mcpCoreCredentialRef: /^cred:core:[A-Za-z0-9_.:-]{1,200}$/,
  mcpCoreOAuthRef: /^cred:core:oauth\.[A-Za-z0-9_.:-]{1,194}$/,
  mcpDeviceRequestId: hexId('mcp_oauth_devreq'),
  mcpEndpointAction: /^(?:test|disable|enable)$/,
  mcpEndpointId: hexId('mcp_runtime'),
  mcpFlowId: hexId('mcp_oauth_flow'),
  mcpGrantId: plain(200),
  /** A namespace and a name. */
  mcpRegistryName: /^[A-Za-z0-9.-]{1,100}\/(?!\.+$)[A-Za-z0-9._-]{1,100}$/,
  mcpRegistryVersion: /^[^/\u0000-\u001f]{1,128}$/,
  mcpServerId: /^[A-Za-z0-9_.-]{1,128}$/,
  /** `maker/model`, with a version where it has one. */
  modelId: /^[A-Za-z0-9_.:@/-]{1,512}$/,
  /** `device_node_` and 32 digits on this computer's own road; other nodes are named by Core. */
  nodeId: plain(128),
  namedAgentId: hexId('personal_agent'),
  notificationId: plain(512),
  pendingConfirmationId: /^[A-Za-z0-9_-]{1,200}$/,
  personalMemoryId: /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/,
  personalTaskId: hexId('personal_task'),
  previewSessionId: plain(512),
  productSessionId: hexId('psess'),
  permissionDecisionId: plain(512),
  projectId: hexId('workspace_project'),
  projectUpdateCommandId: plain(512),
  provider: /^(?:google|microsoft|apple)$/,
  queueId: hexId('sq'),
  /** The SHA-256 of a remembered rule. */
  ruleEntry: /^[a-f0-9]{64}$/,
  routineId: plain(512),
  runId: plain(512),
  runtimeBindingId: plain(512),
  sessionId: hexId('browser_session'),
  skillName: /^[a-z0-9]+(?:-[a-z0-9]+)*$/,
  subtaskId: hexId('stask'),
  tabId: plain(128),
  taskId: plain(512),
  tool: plain(128),
  /** Built in, or `user.` and the name of a tool of the person. */
  toolDocName: /^[a-z][a-z0-9_]*(?:\.[a-z0-9_]+){0,4}$/,
  toolCallId: plain(512),
  uploadId: plain(512),
  userId: plain(512),
  userToolId: hexId('utool'),
  vaultSourceId: hexId('knowledge_source'),
  vaultTaskId: hexId('vault_task'),
  vaultWriteId: hexId('vault_write'),
  veskMemoryId: /^[0-9a-fA-F]{8}(?:-[0-9a-fA-F]{4}){3}-[0-9a-fA-F]{12}$/,
  watchId: plain(512),
  wikiPageId: hexId('knowledge_source'),
  wikiVersion: /^[0-9]{1,16}$/,
  workspaceFileId: hexId('workspace_file'),
} satisfies Record<string, RegExp>;

export type IdName = keyof typeof ID_FORMS;

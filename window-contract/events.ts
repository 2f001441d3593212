/** The general events, in their fixed order. A new one gets a row of its own in `groupEvents` instead. */
export const rendererEventChannels = [
  'auth:updated',
  'settings:changed',
  'app:openSupport',
  'app:menuCommand',
  'chat:stream',
  'chat:complete',
  'chat:error',
  'chat:toolCall',
  'chat:toolResult',
  'conversation:metadata',
  'surface:event',
  'permissions:repairNeeded',
  'computer:event',
  'update:available',
  'update:downloaded',
  'update:progress',
  'update:error',
  'update:state',
  'hot:state',
  'chat:agentTask',
  'notifications:updated',
  'notifications:activate',
  'runtime:run',
  'chat:terminal',
  'conversation:autoTitle',
  'conversation:history',
  'conversation:artifact',
  'chat:textSegments',
  'chat:stepProgress',
  'chat:webpageDraftLive',
  'chat:turnLive',
  'chat:statusLine',
  'chat:liveProgress',
  'chat:toolOutput',
  'chat:uiComponentLive',
  'chat:backgroundTasks',
  'developer:timelineDiagnostic',
  'attachment:uploadProgress',
  'attachment:downloadProgress',
  'deviceQueue:summary',
  'deviceQueue:open',
  'deviceQueue:releasable',
] as const;

export type RendererEventChannel = (typeof rendererEventChannels)[number];

const known = new Set<unknown>(rendererEventChannels);
export const isRendererEventChannel = (channel: unknown): channel is RendererEventChannel => known.has(channel);

/** One-way sends of the window's own bridge. */
export const RENDERER_ERROR_CHANNEL = 'veskbrell:renderer-error';
export const SANDBOX_ATTESTATION_CHANNEL = 'veskbrell:sandbox-attestation';
export const APP_VERSION_ARGUMENT_PREFIX = '--veskbrell-app-version=';

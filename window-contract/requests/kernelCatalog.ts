/** What pages ask Core about connectors, skills and tools: each channel along its own routes, and no others. 404 where Core has switched it off. */
import { idOrNull, routed } from './arguments.ts';
import { type IpcAnswer, request } from './request.ts';

export const kernelCatalogRequests = {
  'kernelMcp:request': routed(),
  'kernelSkills:request': routed(),
  'capabilityCatalog:request': routed(),
  'agentKernelToolPolicy:request': routed(),
  /** What the assistant could use in a conversation. */
  'kernelToolCatalog:request': request<[conversationId: string], IpcAnswer>()(idOrNull),
};

/** What pages ask Core about connectors, skills and tools: each channel along its own routes, and no others. 404 where Core has switched it off. */
import { ifReads, record } from '../../shared/reading/read.ts';
import { idOrNull, pathOrNull } from './arguments.ts';
import { type IpcAnswer, request, unread } from './request.ts';

export interface CatalogAsked {
  method?: string;
  body?: unknown;
}
const routed = () =>
  request<[path: string, init?: CatalogAsked], IpcAnswer>()(
    pathOrNull,
    ifReads(record({ method: unread, body: unread })),
  );

export const kernelCatalogRequests = {
  'kernelMcp:request': routed(),
  'kernelSkills:request': routed(),
  'capabilityCatalog:request': routed(),
  'agentKernelToolPolicy:request': routed(),
  /** What the assistant could use in a conversation. */
  'kernelToolCatalog:request': request<[conversationId: string], IpcAnswer>()(idOrNull),
};

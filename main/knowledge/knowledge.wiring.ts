import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { type KnowledgeOptions, openKnowledge } from './openKnowledge.ts';

export const openDesktopKnowledge = (hub: Omit<KnowledgeOptions, 'fetchJson' | 'baseUrl'>) =>
  openKnowledge({ ...hub, fetchJson, baseUrl: CORE_REQUEST_BASES.bff });

/** The attachments of this process: what Core takes of them, and how a message's go out and are shown again. */
import type { Fetch } from '../../core-adapter/core-access/clientContractFetch.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import type { FetchJsonOptions, JsonAnswer } from '../shared/core-requests/fetchJson.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { createAttachmentLimitsCache } from './attachmentLimitsCache.ts';
import { createConversationDataHandlings } from './conversationDataHandling.ts';
import { createSendAttachments } from './sendAttachments.ts';
import { createUploadedFiles } from './uploadedFiles.ts';

export interface AttachmentsOptions {
  bffBaseUrl: string;
  fetchJson(url: string, options: FetchJsonOptions): Promise<JsonAnswer>;
  /** The empty text when nobody is signed in. */
  userToken(): string;
  store: Pick<KeyValueStore, 'get' | 'set'>;
  clock?: Clock;
  fetch?: Fetch;
}

export type Attachments = ReturnType<typeof openAttachments>;

export function openAttachments({ clock = systemClock, store, ...core }: AttachmentsOptions) {
  const limits = createAttachmentLimitsCache({ ...core, clock });
  const dataHandling = createConversationDataHandlings({ ...core, clock });
  return {
    limits,
    dataHandling,
    uploaded: createUploadedFiles(store),
    prepare: createSendAttachments({ limits, dataHandling }),
    /** For the end of the session. */
    clear(): void {
      limits.clear();
      dataHandling.clear();
    },
  };
}

import { request, unread } from './request.ts';

/** A file of Core's UI libraries. `status` is meant as in HTTP; the body is empty unless it is fine. */
export interface UiLibsFetchResult {
  ok: boolean;
  status: number;
  body: string;
}

export const uiLibsRequests = {
  'uiLibs:fetch': request<[path: string], UiLibsFetchResult>()(unread),
};

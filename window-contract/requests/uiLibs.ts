import { uiLibsSchemeUrl } from '../../core-contracts/ui-components/libraries.ts';
import { pathOrNull } from './arguments.ts';
import type { PlainGroup } from './group.ts';
import { request } from './request.ts';

/** A file of Core's UI libraries. `status` is meant as in HTTP; the body is empty unless it is fine. */
export interface UiLibsFetchResult {
  ok: boolean;
  status: number;
  body: string;
}

export const uiLibsRequests = {
  'uiLibs:fetch': request<[path: string], UiLibsFetchResult>()(pathOrNull),
};

export const uiLibsGroup = (plain: PlainGroup<'uiLibs', typeof uiLibsRequests>) => ({
  ...plain,
  /** The address at which a library is run; null for what is no library's file. */
  scriptUrl: uiLibsSchemeUrl,
});

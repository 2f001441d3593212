/**
 * Forms and names of Core's projects that several sides have to write alike.
 * `workspaceLocalImportId` and `PROJECT_WORKSPACE_HYDRATE_TRUNCATION_HEADER` are assumed.
 */
import { id, like } from '../../shared/reading/values.ts';

export const workspaceLocalImportId = like(/^(?:[a-z]+_)*import_[0-9a-f]{32}$/);
export const workspaceDeviceNodeId = id('device_node');
/** Where the previews of projects are served. */
export const PROJECT_WORKSPACE_PREVIEW_RENDERER_ORIGIN = /^https:\/\/[a-z0-9.-]{1,253}(?::[1-9][0-9]{0,4})?$/;
/** Says which lists of a hydrate are cut, as JSON. */
export const PROJECT_WORKSPACE_HYDRATE_TRUNCATION_HEADER = 'x-vesk-hydrate-truncation';

/** A project's folder on this computer: undoing an update of it, and previewing it without a run. */
import { hexId } from '../ids.ts';
import { ASSISTANT_RUN_TOOL_PREVIEW_PROBE_REASONS } from './toolStep.ts';

export const PROJECT_UPDATE_REVERTED_EVENT_TYPE = 'project.update.reverted';
export const LOCAL_RUNNER_PREVIEW_START_FOR_BINDING_METHOD = 'preview.startForBinding';
/** Why the Runner's probe of a page got no answer. */
export const LOCAL_RUNNER_PREVIEW_PROBE_REASONS = ASSISTANT_RUN_TOOL_PREVIEW_PROBE_REASONS; // assumed
export const BINDING_ID = hexId('workspace_binding');
export const PREVIEW_SESSION_ID = hexId('preview_session');
/** With its port, and the token that opens the page. */
export const LOOPBACK_PREVIEW_URL = /^http:\/\/127\.0\.0\.1:([1-9]\d{3,4})\/\?vesk_preview=[a-f0-9]{48}$/;

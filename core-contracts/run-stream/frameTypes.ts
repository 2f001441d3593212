/**
 * The live frames of a run's stream. Core never stores them, and none has an event id or a payload.
 * The names `webpageDraft…`, `uiComponent…` and `uiWidgetChunk`, and `RUN_STREAM_HEARTBEAT`, are assumed.
 */
export const RUN_FRAME_TYPES = {
  delta: 'assistant_delta',
  textSegment: 'assistant_text_segment',
  replySegment: 'assistant_reply_segment',
  commentaryDelta: 'assistant_commentary_delta',
  activity: 'run_activity',
  stepProgress: 'agent_task_step_progress',
  toolOutput: 'run_tool_output',
  statusLine: 'run_status_line',
  liveProgress: 'run_live_progress',
  browserCursor: 'browser.action.cursor',
  draftDelta: 'artifact_draft_delta',
  webpageDraftDelta: 'webpage_draft_delta',
  webpageDraftProgress: 'artifact_webpage_draft_delta',
  uiComponentOpen: 'ui_component.open',
  uiComponentDelta: 'ui_component.delta',
  uiComponentDowngrading: 'ui_component.downgrading',
  uiWidgetChunk: 'ui_widget.chunk',
  backgroundTaskChanged: 'conversation.background_task.changed',
} as const;

/** Says only that the line is alive. */
export const RUN_STREAM_HEARTBEAT = 'heartbeat';

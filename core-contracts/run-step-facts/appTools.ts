/** The tools with which an agent observes and controls this application, by their names. */
import type { AssistantRunToolStepId } from './toolStep.ts';

/** The step that reports a call is `tool.` and the tool's name. */
type NameIn<StepId> = StepId extends `tool.${infer Name extends `app.${string}`}` ? Name : never;
export type AppToolName = NameIn<AssistantRunToolStepId>;

export const APP_OBSERVE_TOOL_NAMES = [
  'app.runs.list',
  'app.run.get',
  'app.run.events',
  'app.logs.tail',
  'app.processes.list',
  'app.process.output',
  'app.terminal.read',
  'app.changes.list',
  'app.policy.get',
  'app.toolchain.get',
  'app.device.status',
] as const satisfies readonly AppToolName[];
export const APP_CONTROL_TOOL_NAMES = [
  'app.process.start',
  'app.process.stop',
  'app.terminal.send',
  'app.preview.start',
  'app.preview.stop',
  'app.preview.open_file',
  'app.run.cancel',
  'app.run.resume',
  'app.run.retry_step',
  'app.budget.request',
  'app.process.restart',
  'app.preview.screenshot',
  'app.preview.probe',
] as const satisfies readonly AppToolName[];
/** They reach beyond the chat in which the agent works. */
export const APP_CROSS_CHAT_TOOL_NAMES = [
  'app.chats.search',
  'app.chat.read',
  'app.projects.list',
  'app.project.tree',
  'app.chat.send',
  'app.task.create',
  'app.artifact.share',
] as const satisfies readonly AppToolName[];

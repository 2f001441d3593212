/** What the assistant does in the browser of a started application, asked for by Core and carried out by its Runner. */
import { randomUUID } from 'node:crypto';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import type { LocalCore } from '../../stand-ins/core/localCore.ts';
import { AGENT_RUN_CAPABILITY } from '../../stand-ins/core/runner/agentRuns.ts';

type Action = [tool: string, args?: object, confirmed?: string];

/** One run for each call of this: `const act = assistant(core)`, then `await act(['snapshot'])`. */
export function assistant(core: LocalCore, runId = `run_${randomUUID()}`) {
  // What was asked about is called once more when it is confirmed.
  const toolCallId = `agent_tool_call_${randomUUID().replaceAll('-', '')}`;
  return async (...actions: Action[]): Promise<JsonRecord[]> => {
    const [device] = core.devices.of(core.people.user.userId);
    const asked = actions.map(([tool, args = {}, category]) => ({
      tool: `browser.${tool}`,
      args,
      toolCallId,
      ...(category && { confirmation: { category, by: 'user', approvalId: null } }),
    }));
    const { taskId } = core.deviceTasks.handOut({
      deviceId: device!.deviceId,
      capability: AGENT_RUN_CAPABILITY,
      arguments: { runId, conversationId: 'conversation_of_a_test', browse: '', actions: asked },
    });
    const { evidence } = await core.deviceTasks.settled(taskId);
    return isRecord(evidence) ? (evidence['results'] as JsonRecord[]) : [];
  };
}

/** The ref of an element, by its name in a snapshot. */
export function refIn(snapshot: JsonRecord, name: string): string {
  const line = String(snapshot['text'])
    .split('\n')
    .find(one => one.includes(`"${name}"`) && one.includes('[ref='));
  const ref = /\[ref=(e\d+)\]/.exec(line ?? '')?.[1];
  if (!ref) throw new Error(`There is no “${name}” in:\n${snapshot['text']}`);
  return ref;
}

/** By the words of the row that it stands in. */
export function refBeside(snapshot: JsonRecord, row: string, name: string): string {
  const text = String(snapshot['text']);
  return refIn({ text: text.slice(Math.max(0, text.lastIndexOf('\n', text.indexOf(row)))) }, name);
}

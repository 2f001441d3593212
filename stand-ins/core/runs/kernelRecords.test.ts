import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  kernelRunProvenancePath,
  readKernelRunProvenanceResponse,
} from '../../../core-adapter/conversation-facts/context/kernelRunProvenance.ts';
import {
  assistantRunKernelReadPlanePath,
  readAssistantRunKernelReadPlane,
} from '../../../core-adapter/run-step-facts/kernel/kernelReadPlane.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import { until } from '../../../shared/testing/until.ts';
import { createLocalCore } from '../localCore.ts';
import { createTestDesktop } from '../testDesktop.ts';
import { message, send } from './testing/turns.ts';

test('a run of the agent kernel tells of its calls in its records alone', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  core.runs.pace(0);
  const begin = async (text: string): Promise<string> => (await send(desktop, message(text))).body.run.runId;
  const records = async (runId: string) => {
    const { body } = await desktop.ask(runRoutes.kernelToolCalls, assistantRunKernelReadPlanePath(runId)!);
    const read = readAssistantRunKernelReadPlane(body);
    // The application reads every row.
    assert.deepEqual(
      [read?.toolCalls.length, read?.systemLines.length],
      [body.toolCalls.length, body.reminders.length],
    );
    return read!;
  };

  const runId = await begin('/kernel');
  const hasCall = async () => (await records(runId)).toolCalls.length > 0;
  await until('A tool is called', hasCall, () => core.runs.play(runId, 1));
  const [begun] = (await records(runId)).toolCalls;
  assert.deepEqual([begun?.resultOutcome, begun?.displayTitle?.en], [null, 'Read src/sum.ts']);

  core.runs.play(runId);
  const { toolCalls, systemLines, closure, terminal } = await records(runId);
  assert.deepEqual(
    toolCalls.map(call => [
      call.ordinal,
      call.toolName,
      call.resultOutcome,
      call.resultSummary?.en ?? call.refusalCode,
    ]),
    [
      [1, 'project.read_file', 'ok', '14 lines'],
      [2, 'project.run_command', 'ok', '1 of 2 tests failed'],
      [3, 'project.write_file', 'ok', '1 line changed'],
      [4, 'project.delete_file', 'refused', 'permission_denied'],
    ],
  );
  assert.deepEqual(
    [terminal, systemLines.length, closure?.toolResults],
    [true, 1, { ok: 3, toolError: 0, refused: 1 }],
  );
  const { events } = core.runs.get(runId, core.people.user.userId)!;
  assert.deepEqual(
    events.filter(({ payload }) => payload['phase'] === 'tool'),
    [],
  );

  const provenance = async (runId: string) =>
    readKernelRunProvenanceResponse(
      (await desktop.ask(runRoutes.kernelProvenance, kernelRunProvenancePath(runId)!)).body,
    );
  const recorded = await provenance(runId);
  assert.ok(recorded?.provenance === 'recorded');
  assert.deepEqual([recorded.record.records.length, recorded.record.dropped], [1, 0]);

  const chat = await begin('Hello');
  assert.equal((await records(chat)).kernel, false);
  assert.deepEqual(await provenance(chat), { runId: chat, provenance: 'none' });
});

/** The file with which the view of files was opened, and how the assistant opens it there. */
import { orNull, type Read, record } from '../../../shared/reading/read.ts';
import { int, text } from '../../../shared/reading/values.ts';
import { bringView, openView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import { chats } from '../../runner/approvals/approvals.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { isRunIn } from '../source/source.ts';

const readFile = record({ path: text(1_024), line: orNull(int(1)) });
export type ShownFile = Read<typeof readFile>;
/** Null for a view that begins with the whole project. */
export const shownFileOf = (ref: unknown): ShownFile | null => readFile(ref) ?? null;

// What the assistant wants to be looked at is shown beside the chat in which it works.
api.localRunner.onOpenFile(async ({ rootId, projectId, path, line }) => {
  const ref = { projectId, rootId, path, line };
  const runs = await ask(operationAnswer(api.localRunner.listAgentRuns(rootId)));
  const run = isRefusal(runs) ? undefined : (runs.find(isRunIn({ rootId })) ?? runs[0]);
  const chat = run ? await chats.chatOf(run) : null;
  if (run && chat !== null) bringView('files', ref, { chat, runId: run.runId });
  else openView('files', ref);
});

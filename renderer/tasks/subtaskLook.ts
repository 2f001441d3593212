/** What the supervisor of a conversation tells of a subtask, and of why it went on. */
import { readAssistantSubtaskDetail } from '../../core-adapter/conversation-facts/progress/assistantRunFullDuplexExtras.ts';
import {
  orchestratorInterjectionsPath,
  orchestratorPeekPath,
  orchestratorSubtaskPath,
  orchestratorWakesPath,
} from '../../core-adapter/tasks/orchestratorRoutes.ts';
import { or, orNull, readable, record } from '../../shared/reading/read.ts';
import { text, time } from '../../shared/reading/values.ts';
import { api, ask, isRefusal, type Refusal } from '../state/bridge.ts';

const line = text(4_000);
// The forms are assumed.
const readSteps = orNull(record({ peek: record({ steps: or(readable(line, { keep: 50 }), []) }) }));
const readReport = orNull(record({ peek: record({ report: orNull(text(100_000)) }) }));
const readWakes = orNull(record({ wakes: readable(record({ summary: line, createdAt: time }), { keep: 20 }) }));
const readSaid = orNull(record({ interjections: readable(record({ interjectionId: text(512), text: line })) }));

async function told<T>(path: string | null, read: (payload: unknown) => T): Promise<NonNullable<T> | Refusal> {
  if (path === null) return { success: false, code: 'orchestrator_path_not_allowed' };
  const answer = await ask(api.core.orchestratorRequest(path));
  if (isRefusal(answer)) return answer;
  return read(answer.payload) ?? { success: false, code: 'answer_unreadable' };
}
const known = <T>(answer: T | Refusal): T | null => (isRefusal(answer) ? null : (answer as T));

export async function lookAtSubtask(taskId: string, chat: string) {
  const [steps, report, detail, said, wakes] = await Promise.all([
    told(orchestratorPeekPath(taskId, 'steps'), readSteps),
    told(orchestratorPeekPath(taskId, 'report'), readReport),
    told(orchestratorSubtaskPath(taskId), readAssistantSubtaskDetail),
    told(orchestratorInterjectionsPath(chat), readSaid),
    told(orchestratorWakesPath(chat), readWakes),
  ]);
  if (isRefusal(steps)) return steps;
  const words = new Map(known(said)?.interjections.map(one => [one.interjectionId, one.text]));
  return {
    steps: steps.peek.steps,
    report: known(report)?.peek.report ?? null,
    changes: (known(detail)?.scopeRows ?? []).map(({ changeId, state, interjectionIds }) => ({
      changeId,
      state,
      words: interjectionIds.flatMap(id => words.get(id) ?? []).join('\n'),
    })),
    wakes: known(wakes)?.wakes ?? [],
  };
}

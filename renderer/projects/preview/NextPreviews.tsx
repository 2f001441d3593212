import { wordsOfCommand } from '../../../core-adapter/mcp/configCreate.ts';
import type { AssistantAgentNextAction } from '../../../core-adapter/run-step-facts/agent-task/agentNextActions.ts';
import { summarizeAssistantRunAgentTask } from '../../../core-adapter/run-step-facts/agent-task/agentTaskView.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { openHome, openView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { AnswerPartProps } from '../../page/slots.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { folderRefOf } from '../changes/ChangedFiles.tsx';
import { previewProblems, previewWords } from './previewWords.ts';

const { localRunner } = api;

/** What a finished task proposes to look at. */
export const NextPreviews = ({ chat, run: { runId, events } }: AnswerPartProps) => (
  <OfActions chat={chat} runId={runId} actions={summarizeAssistantRunAgentTask(runId, events)?.nextActions ?? []} />
);

interface OfActionsProps {
  chat: string | null;
  runId: string;
  actions: readonly AssistantAgentNextAction[];
}

export const OfActions = ({ actions, ...of }: OfActionsProps) =>
  actions.map(
    action => action.kind === 'start_preview' && <NextPreview key={JSON.stringify(action)} {...of} action={action} />,
  );

type StartPreview = Extract<AssistantAgentNextAction, { kind: 'start_preview' }>;

function NextPreview({ chat, runId, action }: Omit<OfActionsProps, 'actions'> & { action: StartPreview }) {
  const { mode, command, cwd, title } = action;
  const t = useWords(previewWords);
  const problems: Partial<Record<string, string>> = useWords(previewProblems);
  const starting = useAction(async () => {
    const home = openHome();
    const here = await ask(operationAnswer(localRunner.getAgentRun(runId)));
    if (here === null) {
      // Its project may be kept in the cloud, and the view knows how to show that.
      openView('preview', folderRefOf(chat), home);
      return { previewId: null };
    }
    const served = await operationAnswer(
      mode === 'dev_server'
        ? localRunner.startDevServerPreview(runId, wordsOfCommand(command), cwd)
        : localRunner.startStaticPreview(runId, cwd ? `${cwd}/${command}` : command),
    );
    if (isRefusal(served)) return served;
    const { previewId, projectId, rootId } = served;
    openView('preview', { previewId, projectId, rootId }, home);
    return { previewId };
  });
  return (
    <>
      <Notice
        action={
          <Button size="small" busy={starting.isBusy} onClick={() => void starting.run()}>
            {t.start}
          </Button>
        }
      >
        {title ?? t.next} <code>{command}</code>
      </Notice>
      <Refused refusal={starting.refusal} known={problems[starting.refusal?.code ?? '']}>
        {t.notStarted}
      </Refused>
    </>
  );
}

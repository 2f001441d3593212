import { useMemo } from 'react';
import type { AssistantAgentNextAction } from '../../core-adapter/run-step-facts/agent-task/agentNextActions.ts';
import { summarizeAssistantRunAgentTask } from '../../core-adapter/run-step-facts/agent-task/agentTaskView.ts';
import { Button } from '../design/Button.tsx';
import { InfoIcon } from '../design/icons.tsx';
import { Link } from '../markdown/Link.tsx';
import { Markdown } from '../markdown/Markdown.tsx';
import { hasRunner } from '../page/hasRunner.ts';
import { chatOf, openHome } from '../page/openView.ts';
import { placeCommand } from '../terminal/terminals.ts';
import { provenanceOf, unregisteredIn } from './details/provenance.ts';
import { type Source, sourcesOf } from './details/sources.ts';
import { type ChatMessage, SEARCH_ROUTE } from './state/chatState.ts';
import type { LiveRun } from './state/liveRun.ts';
import { useSpeech } from './state/useSpeech.ts';
import './AfterReply.css';
import { siteOf } from './state/lines.ts';
import { MadeFiles } from './work/MadeFiles.tsx';
import { Disclosure } from './work/Work.tsx';

export interface AfterReplyProps {
  message: ChatMessage;
  live: LiveRun | undefined;
}

/** What belongs to a finished answer beside its text: on what it rests, and what can be done next. */
export function AfterReply({ message, live }: AfterReplyProps) {
  const { t } = useSpeech();
  const run = live?.run ?? message.durableRun;
  const after = useMemo(() => {
    if (!run || run.pending) return null;
    const { runId, events } = run;
    const { content = '' } = message;
    const provenance = provenanceOf(message, events);
    return {
      sources: sourcesOf(runId, events),
      nextActions: summarizeAssistantRunAgentTask(runId, events)?.nextActions ?? [],
      unregistered: provenance ? unregisteredIn(content, provenance) : [],
    };
  }, [run, message]);
  if (!after || !run) return null;
  // Their room is kept while they are read.
  if (run.events.length === 0 && run.route === SEARCH_ROUTE) return <div className="Sources">&nbsp;</div>;
  const { sources, nextActions, unregistered } = after;
  return (
    <>
      <MadeFiles run={run} message={message} />
      {sources.length > 0 && (
        <ol className="Sources" aria-label={t.sources}>
          {sources.map(sourceItem)}
        </ol>
      )}
      {nextActions.map(action => (
        <NextAction key={JSON.stringify(action)} {...action} />
      ))}
      {unregistered.length > 0 && (
        <div className="Unregistered">
          <Disclosure icon={InfoIcon} title={t.unregistered}>
            {unregistered.map((passage, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the passages stand where they are.
              <Markdown key={at} text={passage} />
            ))}
          </Disclosure>
        </div>
      )}
    </>
  );
}

const sourceItem = ({ number, href, title }: Source) => (
  <li key={href}>
    <span>{number}</span>
    <Link href={href}>{title ?? siteOf(href)}</Link>
  </li>
);

/** A preview is offered by the projects. */
function NextAction({ kind, command, cwd }: AssistantAgentNextAction) {
  const { t } = useSpeech();
  if (kind !== 'run_in_terminal') return null;
  return (
    <p className="NextAction">
      {t.nextInTerminal} <code>{command}</code> {cwd && t.inFolder(cwd)}{' '}
      {hasRunner && (
        <Button size="small" onClick={() => void placeCommand({ command, cwd }, chatOf(openHome()))}>
          {t.runHere}
        </Button>
      )}
    </p>
  );
}

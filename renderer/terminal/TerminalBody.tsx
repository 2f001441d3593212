import { Button } from '../design/Button.tsx';
import { IconButton } from '../design/IconButton.tsx';
import { ExternalIcon } from '../design/icons.tsx';
import { Notice } from '../design/Notice.tsx';
import { Skeleton } from '../design/Skeleton.tsx';
import { NotAnswered, Nothing, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { ViewPlace } from '../page/ViewPlace.tsx';
import { FolderChoice } from '../runner/folders/FolderChoice.tsx';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { placeTerminal } from './placeTerminal.ts';
import './TerminalBody.css';
import { changeTerminal, lookAt, openTerminal, terminalRef, terminals } from './terminals.ts';
import { terminalWords } from './terminalWords.ts';

export function TerminalBody({ of }: ViewProps) {
  const { projectId, sessionId, refused } = terminalRef(of);
  if (projectId && sessionId) return <Session of={of} projectId={projectId} sessionId={sessionId} />;
  if (projectId) return <NotOpened of={of} projectId={projectId} code={refused ?? ''} />;
  return <NoFolder of={of} />;
}

interface SessionProps {
  of: unknown;
  projectId: string;
  sessionId: string;
}

function Session({ of, projectId, sessionId }: SessionProps) {
  const t = useWords(terminalWords);
  const held = useAnswer(() => lookAt(sessionId), sessionId);
  const exit = useStore(terminals, all => all[sessionId]?.exit);
  const again = useAction(async () => {
    if (exit) void api.localTerminal.close(sessionId);
    changeTerminal(of, await openTerminal(projectId));
  });
  const openAgain = (
    <Button size="small" kind="primary" busy={again.isBusy} onClick={() => void again.run()}>
      {t.openAgain}
    </Button>
  );
  if (held.refusal && exit) return <Nothing title={t.gone} action={openAgain} />;
  if (!held.answer) return held.refusal ? <NotAnswered of={held} /> : <Skeleton lines={4} />;
  return (
    <div className="TerminalBody">
      <FolderRow projectId={projectId} displayPath={held.answer.displayPath} />
      <div className="TerminalBody-place">
        <ViewPlace id={sessionId} place={placement => placeTerminal(sessionId, placement)} />
      </div>
      {exit && (
        <Notice kind={exit.code ? 'warning' : 'info'} action={openAgain}>
          {exit.code ? t.endedWith(exit.code) : t.ended}
        </Notice>
      )}
    </div>
  );
}

/** Where it was opened. */
function FolderRow({ projectId, displayPath }: { projectId: string; displayPath: string }) {
  const t = useWords(terminalWords);
  const showing = useAction(() => api.localTerminal.revealFolder(projectId));
  const isMissing = showing.refusal?.code === 'terminal_root_missing';
  return (
    <>
      <div className="TerminalBody-folder">
        <span title={displayPath}>{displayPath}</span>
        <IconButton isByView size="small" icon={ExternalIcon} label={t.showFolder} onClick={() => void showing.run()} />
      </div>
      <Refused refusal={showing.refusal} known={isMissing && t.missing}>
        {t.notShown}
      </Refused>
    </>
  );
}

const REASONS = {
  terminal_open_cancelled: 'cancelled',
  terminal_open_unavailable: 'unavailable',
  terminal_session_limit: 'limit',
  terminal_root_missing: 'missing',
  terminal_project_unbound: 'unbound',
  terminal_unsupported_platform: 'unsupported',
} as const;

function NotOpened({ of, projectId, code }: { of: unknown; projectId: string; code: string }) {
  const t = useWords(terminalWords);
  const again = useAction(async () => changeTerminal(of, await openTerminal(projectId)));
  const reason = REASONS[code as keyof typeof REASONS] ?? 'failed';
  return (
    <div className="TerminalBody-notice">
      <Notice
        kind={reason === 'cancelled' ? 'info' : 'warning'}
        action={
          reason !== 'unsupported' && (
            <Button size="small" busy={again.isBusy} onClick={() => void again.run()}>
              {t.tryAgain}
            </Button>
          )
        }
      >
        {t[reason]}
      </Notice>
    </div>
  );
}

function NoFolder({ of }: { of: unknown }) {
  const t = useWords(terminalWords);
  return (
    <FolderChoice title={t.noFolder} onChosen={async projectId => changeTerminal(of, await openTerminal(projectId))}>
      {t.noFolderAbout}
    </FolderChoice>
  );
}

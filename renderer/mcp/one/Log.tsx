import { useState } from 'react';
import { kernelMcpPaths } from '../../../core-adapter/mcp/paths.ts';
import {
  KERNEL_MCP_SERVER_LOGS_LIMITS,
  type KernelMcpServerLogs,
  readKernelMcpServerLogs,
} from '../../../core-adapter/mcp/serverLogs.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { Answered } from '../../page/Answered.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import { type Spoken, useLanguage, useWords } from '../../words/useWords.ts';
import { readKernel } from '../catalog/catalog.ts';
import { oneWords, outcomeWords } from './oneWords.ts';

interface LogProps {
  serverId: string;
  project: string | null;
}

/** What happened with a connector. It is asked for once the person wants to see it. */
export function Log(of: LogProps) {
  const t = useWords(oneWords);
  const [isOpen, setOpen] = useState(false);
  return (
    <section>
      <div className="ConnectorBody-line">
        <h3>{t.log}</h3>
        {!isOpen && (
          <Button size="small" kind="quiet" onClick={() => setOpen(true)}>
            {t.showLog}
          </Button>
        )}
      </div>
      {isOpen && <Events {...of} />}
    </section>
  );
}

type Event = KernelMcpServerLogs['events'][number];

function Events({ serverId, project: projectId }: LogProps) {
  const t = useWords(oneWords);
  const outcomes = useWords(outcomeWords);
  const language = useLanguage();
  const path = kernelMcpPaths.logs(serverId, { projectId, limit: KERNEL_MCP_SERVER_LOGS_LIMITS.maxEvents });
  const log = useAnswer(() => readKernel(path, readKernelMcpServerLogs), path);
  const time = new Intl.DateTimeFormat(language, {
    ...({ month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' } as const),
  });
  return (
    <Answered of={log} lines={3}>
      {({ events, truncated, state }) => (
        <>
          {state && <small>{factsOf(state)}</small>}
          {events.length === 0 && <p>{t.noEvents}</p>}
          <ol className="ConnectorLog">
            {events.map((event, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list is only ever replaced as a whole.
              <li key={at}>
                <time dateTime={event.at}>{time.format(new Date(event.at))}</time>
                <span>
                  {wordsOf(event, t)}
                  {event.kind === 'call' && (
                    <small data-bad={isBad(event) || undefined}>{outcomeOf(event, outcomes)}</small>
                  )}
                </span>
              </li>
            ))}
          </ol>
          {truncated && <p>{t.older}</p>}
        </>
      )}
    </Answered>
  );
}

/** What Core last heard of it, for who has to tell it to support. */
const factsOf = ({ status, detail }: NonNullable<KernelMcpServerLogs['state']>): string => {
  const { reason, process, missing, httpStatus } = detail;
  return [status, reason, process, missing, httpStatus && `HTTP ${httpStatus}`].filter(Boolean).join(' · ');
};

const wordsOf = (event: Event, t: Spoken<typeof oneWords>): string =>
  event.kind === 'tool_snapshot' ? t.listed(event.toolCount) : onOneLine(event.tool ?? t.read);

const isBad = (event: Event & { kind: 'call' }) =>
  event.outcome !== 'succeeded' || ['failed', 'unknown'].includes(event.sideEffectOutcome);

/** What is unclear says so, rather than that it failed. An outcome without words shows as its code. */
function outcomeOf({ outcome, sideEffectOutcome }: Event & { kind: 'call' }, t: Spoken<typeof outcomeWords>): string {
  if (sideEffectOutcome === 'unknown') return t.unknown;
  return Object.hasOwn(t, outcome) ? t[outcome as keyof typeof t] : outcome;
}

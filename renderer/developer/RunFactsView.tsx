import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import { detectTimelineAnomalies } from '../../core-adapter/conversation-facts/timeline/timelineAnomalies.ts';
import { reconcileRunTimelineCapabilities } from '../../core-adapter/conversation-facts/timeline/timelineCapabilities.ts';
import {
  listTimelineDiagnostics,
  subscribeTimelineDiagnostics,
  timelineDiagnosticsVersion,
} from '../../core-adapter/fact-forms/timelineDiagnostics.ts';
import { chats } from '../chat/state/stores.ts';
import { Select } from '../design/Select.tsx';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { developerWords } from './developerWords.ts';
import { collectDiagnostics } from './diagnostics.ts';
import { missingFactsOf } from './missingFacts.ts';
import { replacedComponentsOf } from './replacedComponents.ts';
import './RunFactsView.css';

/** What the answers of a chat left, and what is wrong with it. Only for who develops this. */
export default function RunFactsView({ of }: ViewProps) {
  const t = useWords(developerWords);
  const chat = String(of);
  const runs = useStore(chats, held => held.get(chat)?.runs);
  const ids = [...(runs?.keys() ?? [])].reverse();
  const [chosen, setChosen] = useState<string | null>(null);
  const runId = chosen !== null && ids.includes(chosen) ? chosen : (ids[0] ?? null);
  const rate = useAnswer(() => api.developer.coreRequestRate(), runId).answer;
  useEffect(() => collectDiagnostics(true), []);
  useEffect(() => {
    if (runId !== null) void chats.readRun(chat, runId);
  }, [chat, runId]);
  return (
    <div className="RunFactsView">
      {rate?.perMinute !== undefined && <p>{t.requests(rate.perMinute)}</p>}
      {runId === null ? (
        <p>{t.noRun}</p>
      ) : (
        <>
          <Select
            label={t.run}
            value={runId}
            options={ids.map(value => ({ value, label: value }))}
            onValue={setChosen}
          />
          <RunFacts runId={runId} events={runs?.get(runId)?.run?.events ?? []} />
        </>
      )}
    </div>
  );
}

function RunFacts({ runId, events }: { runId: string; events: Parameters<typeof missingFactsOf>[0] }) {
  const t = useWords(developerWords);
  useSyncExternalStore(subscribeTimelineDiagnostics, timelineDiagnosticsVersion);
  const rows = reconcileRunTimelineCapabilities(events);
  const told = rows.filter(({ state }) => state !== 'not_triggered');
  return (
    <>
      <Facts heading={t.unread}>
        {listTimelineDiagnostics(runId).map(one =>
          [one.event, one.reason, one.stepId, one.seq, one.droppedKeys?.join(', ')].filter(Boolean).join(' · '),
        )}
      </Facts>
      <Facts heading={t.order}>{detectTimelineAnomalies(events).map(({ code, detail }) => `${code}: ${detail}`)}</Facts>
      <Facts heading={t.missing}>
        {missingFactsOf(events).map(({ at, missing }) => `${at}: ${missing.map(({ field }) => field).join(', ')}`)}
      </Facts>
      <Facts heading={t.components}>{replacedComponentsOf(events)}</Facts>
      <Facts heading={t.capabilities} end={t.notTriggered(rows.length - told.length)}>
        {told.map(
          ({ capability, state, facts }) => `${capability}: ${state === 'hit' ? facts.join(', ') : t.expected}`,
        )}
      </Facts>
    </>
  );
}

function Facts({ heading, children, end }: { heading: string; children: readonly string[]; end?: ReactNode }) {
  const t = useWords(developerWords);
  return (
    <section>
      <h2>{heading}</h2>
      {children.length === 0 && <p>{t.none}</p>}
      <ul>
        {children.map((line, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same may be told twice.
          <li key={at}>{line}</li>
        ))}
      </ul>
      {end && <p>{end}</p>}
    </section>
  );
}

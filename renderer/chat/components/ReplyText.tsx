import { memo, useMemo } from 'react';
import type { UiComponentRejectedFact } from '../../../core-adapter/ui-components/componentFacts.ts';
import type { UiComponentState } from '../../../core-adapter/ui-components/componentState.ts';
import { ErrorBoundary } from '../../errors/ErrorBoundary.tsx';
import { Markdown } from '../../markdown/Markdown.tsx';
import type { Language } from '../../state/settings.ts';
import type { ChatMessage } from '../state/chatState.ts';
import type { LiveRun } from '../state/liveRun.ts';
import { copiedReply } from './copiedReply.ts';
import { GrowingComponent } from './GrowingComponent.tsx';
import { Fallback } from './parts/Fallback.tsx';
import { type ComponentSources, type PlacedComponent, placedComponents } from './placed.ts';
import { ShownComponent } from './ShownComponent.tsx';

export interface ReplyTextProps {
  chat: string;
  runId: string;
  text: string;
  isGrowing: boolean;
  message: ChatMessage;
  live: LiveRun | undefined;
}

const NONE: readonly never[] = [];

const sourcesOf = ({ message, live }: Pick<ReplyTextProps, 'message' | 'live'>): ComponentSources => ({
  events: (live?.run ?? message.durableRun)?.events ?? NONE,
  facts: message.uiComponentFacts ?? NONE,
  drafts: live?.drafts ?? NONE,
});

export const copiedText = (text: string, of: Pick<ReplyTextProps, 'message' | 'live'>, language: Language): string =>
  copiedReply(text, placedComponents(sourcesOf(of)), language);

/** The text of a reply with the components that stand in it. */
export function ReplyText({ chat, runId, text, isGrowing, message, live }: ReplyTextProps) {
  const { events, facts, drafts } = sourcesOf({ message, live });
  const { uiComponentStates: states = NONE } = message;
  const placed = useMemo(() => placedComponents({ events, facts, drafts }), [events, facts, drafts]);
  const between = placed.map(one => ({
    key: one.id,
    // A reply without a place for it has it at its end.
    after: one.after ?? Number.POSITIVE_INFINITY,
    node: (
      <Placed chat={chat} runId={runId} of={one} stored={states.find(({ componentId }) => componentId === one.id)} />
    ),
  }));
  return <Markdown text={text} isGrowing={isGrowing} between={between} />;
}

interface PlacedProps {
  chat: string;
  runId: string;
  of: PlacedComponent;
  stored: UiComponentState | undefined;
}

const Placed = memo(({ chat, runId, of, stored }: PlacedProps) => {
  if (of.kind === 'growing') return <GrowingComponent draft={of.draft} />;
  if (of.kind === 'rejected') return <Rejected fact={of.fact} />;
  const { envelope } = of.fact;
  return (
    <ErrorBoundary scope="ui-component" about={envelope} instead={<Fallback text={envelope.fallbackText} />}>
      <ShownComponent chat={chat} runId={runId} envelope={envelope} stored={stored} />
    </ErrorBoundary>
  );
});

const Rejected = ({ fact }: { fact: UiComponentRejectedFact }) => <Fallback text={fact.fallbackText} />;

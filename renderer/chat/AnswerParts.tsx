import { Suspense } from 'react';
import type { PresentedAssistantRun } from '../../core-adapter/run-stream/presentMessage.ts';
import { ErrorBoundary } from '../errors/ErrorBoundary.tsx';
import { useLivesOn } from '../page/livesOn.tsx';
import { useOffers } from '../page/offered.ts';
import type { AnswerPart, AnswerPartProps } from '../page/slots.ts';

/** What the features draw of a run, in their order. */
export const AnswerParts = ({ chat, run }: { chat: string; run: PresentedAssistantRun }) =>
  useOffers()
    .answerParts.filter(part => part.isIn(run))
    .map(part => (
      <ErrorBoundary key={part.id} scope={`answer-${part.id}`} about={run}>
        <Suspense>
          <Drawn part={part} chat={chat} runId={run.runId} run={run} />
        </Suspense>
      </ErrorBoundary>
    ));

function Drawn({ part: { Part, livesOn = false }, ...facts }: AnswerPartProps & { part: AnswerPart }) {
  useLivesOn(livesOn);
  return <Part {...facts} />;
}

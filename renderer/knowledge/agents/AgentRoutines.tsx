/** What an agent does at set times, and what came of it. */
import { readAgentRoutines, readRoutineResults } from '../../../core-adapter/knowledge/agentFacts.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { Button } from '../../design/Button.tsx';
import { ClockIcon } from '../../design/icons.tsx';
import { Row, Rows } from '../../design/Rows.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { openView } from '../../page/openView.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { route } from '../../state/stores.ts';
import { useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { askAgent, useMoment } from './area.ts';
import { areaWords } from './areaWords.ts';

export function AgentRoutines({ veskId }: { veskId: string }) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const { answer } = useAnswer(() => part(askAgent('space.routines', { veskId }), readAgentRoutines), veskId);
  if (!answer || answer.routines.length === 0) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.routines}</h2>
      </div>
      <Rows isWhole>
        {answer.routines.map(({ id: routineId, name, nextRunAt }) => {
          const next = moment(nextRunAt);
          return (
            <Row key={routineId} icon={ClockIcon} title={name} about={next && t.next(next)}>
              <Button size="small" onClick={() => openView('routineResults', { routineId, title: name })}>
                {t.results}
              </Button>
            </Row>
          );
        })}
      </Rows>
    </section>
  );
}

export function ResultsView({ of }: ViewProps) {
  const t = useWords(areaWords);
  const moment = useMoment();
  const { routineId } = isRecord(of) ? of : {};
  const asked = useAnswer(() => part(askAgent('space.routineResults', { routineId }), readRoutineResults), routineId);
  return (
    <div className="VaultView">
      <Answered of={asked}>
        {({ results }) =>
          results.length === 0 ? (
            <Nothing>{t.noResults}</Nothing>
          ) : (
            <Rows isWhole>
              {results.map(({ status, words, at, conversationId }, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: they have no names, and only come anew all together.
                <Row key={index} title={words ?? status.replaceAll('_', ' ')} about={moment(at)}>
                  {conversationId && (
                    <Button size="small" onClick={() => route.openChat(conversationId)}>
                      {t.openChat}
                    </Button>
                  )}
                </Row>
              ))}
            </Rows>
          )
        }
      </Answered>
    </div>
  );
}

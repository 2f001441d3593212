import { Button } from '../design/Button.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Answered, Nothing, Refused } from '../page/Answered.tsx';
import { isGone, useAction } from '../page/answers.ts';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useWords } from '../words/useWords.ts';
import './DecisionsBody.css';
import { type AutoDecision, decisionsOf, undoDecision } from './permissionAuto.ts';
import { permissionWords } from './permissionWords.ts';

/** What VeskBrell decided in a chat without asking, and the way back. */
export function DecisionsBody({ of }: ViewProps) {
  const t = useWords(permissionWords);
  const chat = String(of);
  const decisions = useAnswer(() => decisionsOf(chat), chat);
  const undoing = useAction(
    (one: AutoDecision) => undoDecision(chat, one.decisionId),
    ({ decisionId }) => isGone(decisions.again, one => one.decisionId === decisionId && !one.undone),
    decisions.again,
  );
  return (
    <div className="DecisionsBody">
      <Refused refusal={undoing.refusal}>{t.notDone}</Refused>
      <Answered of={decisions} lines={3}>
        {list =>
          list.length === 0 ? (
            <Nothing>{t.noneDecided}</Nothing>
          ) : (
            <Rows isWhole>
              {list.map(one => (
                <Row
                  key={one.decisionId}
                  title={one.summary}
                  about={one.undone ? t.undone : one.allowed ? t.allowed : t.refused}
                >
                  {one.canUndo && !one.undone && (
                    <Button size="small" disabled={undoing.isBusy} onClick={() => void undoing.run(one)}>
                      {t.undo}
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

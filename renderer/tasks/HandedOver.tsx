/** Work that the person left on another device, to be taken up here. */
import { Button } from '../design/Button.tsx';
import { DeviceIcon } from '../design/icons.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { Refused } from '../page/Answered.tsx';
import { isGone, useAction } from '../page/answers.ts';
import { markPlace } from '../page/markPlace.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { conversations, route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { type Handoff, listHandoffs } from './handOver.ts';
import { Part } from './Part.tsx';
import { routineWords } from './routineWords.ts';

export function HandedOver() {
  const t = useWords(routineWords);
  const { answer, again } = useAnswer(listHandoffs);
  const here = useAnswer(() => api.identity.get()).answer;
  // What was left here is for the others.
  const handoffs = here ? (answer ?? []).filter(one => one.originDeviceId !== here.deviceId) : [];
  if (handoffs.length === 0) return null;
  return (
    <Part title={t.handedOver}>
      <Rows label={t.handedOver}>
        {handoffs.map(one => (
          <HandoffRow key={one.id} of={one} again={again} />
        ))}
      </Rows>
    </Part>
  );
}

interface RowProps {
  of: Handoff;
  again(): Promise<readonly Handoff[] | null>;
}

function HandoffRow({ of: { id, title, conversationId }, again }: RowProps) {
  const t = useWords(routineWords);
  const taking = useAction(
    () => api.continuity.claimHandoff(id),
    () => isGone(again, one => one.id === id),
  );
  async function take() {
    const isStillHere = markPlace();
    if (!(await taking.run())) return;
    void again();
    if (!conversationId) return;
    void conversations.load();
    if (isStillHere()) route.openChat(conversationId);
  }
  return (
    <Row
      icon={DeviceIcon}
      title={title ?? t.work}
      below={taking.refusal && <Refused refusal={taking.refusal}>{t.notDone}</Refused>}
    >
      <Button size="small" busy={taking.isBusy} onClick={() => void take()}>
        {t.carryOn}
      </Button>
    </Row>
  );
}

/** Work that the person left on another device, to be taken up here. */
import { Button } from '../design/Button.tsx';
import { PhoneIcon } from '../design/icons.tsx';
import { Refused } from '../page/Answered.tsx';
import { isGone, useAction } from '../page/answers.ts';
import { markPlace } from '../page/markPlace.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { conversations, route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { type Handoff, listHandoffs } from './handOver.ts';
import { routineWords } from './routineWords.ts';

export function HandedOver() {
  const t = useWords(routineWords);
  const { answer, again } = useAnswer(listHandoffs);
  const here = useAnswer(() => api.identity.get()).answer;
  // What was left here is for the others.
  const handoffs = here ? (answer ?? []).filter(one => one.originDeviceId !== here.deviceId) : [];
  if (handoffs.length === 0) return null;
  return (
    <section>
      <h2>{t.handedOver}</h2>
      <ul className="TasksPage-list">
        {handoffs.map(one => (
          <HandoffRow key={one.id} of={one} again={again} />
        ))}
      </ul>
    </section>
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
    <li>
      <PhoneIcon />
      <div>
        <p>{title ?? t.work}</p>
        <Refused refusal={taking.refusal}>{t.notDone}</Refused>
      </div>
      <Button size="small" busy={taking.isBusy} onClick={() => void take()}>
        {t.carryOn}
      </Button>
    </li>
  );
}

/** Work that the person left on another device, to be taken up here. */
import { from, ifReads, type Read, readable, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { PhoneIcon } from '../design/icons.tsx';
import { Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { conversations, route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { routineWords } from './routineWords.ts';

const handoff = record({
  id: from(['id', 'handoffId'], text(512)),
  title: ifReads(text(1_000)),
  conversationId: ifReads(text(512)),
  originDeviceId: ifReads(text(512)),
}); // assumed
type Handoff = Read<typeof handoff>;
const readHandoffs = record({ handoffs: readable(handoff) }); // assumed

export function HandedOver() {
  const t = useWords(routineWords);
  const { answer, again } = useAnswer(() => part(api.continuity.getStatus(), ({ status }) => readHandoffs(status)));
  const here = useAnswer(() => api.identity.get()).answer;
  // What was left here is for the others.
  const handoffs = here ? (answer?.handoffs ?? []).filter(one => one.originDeviceId !== here.deviceId) : [];
  if (handoffs.length === 0) return null;
  return (
    <section>
      <h2>{t.handedOver}</h2>
      <ul className="TasksPage-list">
        {handoffs.map(one => (
          <HandoffRow key={one.id} of={one} onTaken={again} />
        ))}
      </ul>
    </section>
  );
}

function HandoffRow({ of: { id, title, conversationId }, onTaken }: { of: Handoff; onTaken(): void }) {
  const t = useWords(routineWords);
  const taking = useAction(() => api.continuity.claimHandoff(id));
  async function take() {
    if (!(await taking.run())) return;
    onTaken();
    if (!conversationId) return;
    void conversations.load();
    route.openChat(conversationId);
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

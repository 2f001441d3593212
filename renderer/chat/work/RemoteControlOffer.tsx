import { chatNow } from '../../attachments/FetchButton.tsx';
import { Button } from '../../design/Button.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import type { LineDetail } from '../state/lines.ts';
import { useSpeech } from '../state/useSpeech.ts';

const threadOf = async (answer: ReturnType<typeof api.remoteControl.getThread>) => {
  const told = await answer;
  return 'ok' in told && told.ok ? told.thread : { success: false as const };
};

/** The call could go on if the chat might steer a computer. Only that computer itself can allow it. */
export function RemoteControlOffer({ offer }: Extract<LineDetail, { type: 'remoteControl' }>) {
  const { t } = useSpeech();
  const chat = offer.conversationId ?? chatNow();
  const held = useAnswer(() => threadOf(api.remoteControl.getThread(chat)), chat);
  const { answer, refusal, isBusy, run } = useAction(() => threadOf(api.remoteControl.setThread(chat, true)));
  if (!held.answer) return null;
  if (held.answer.nodeId !== offer.nodeId) return <p className="Work-text">{t.allowRemoteOn(offer.deviceName)}</p>;
  const thread = answer ?? held.answer;
  if (thread.enabled) {
    return <p className="Work-text">{thread.deviceSwitch === false ? t.remoteSwitchOff : t.remoteAllowed}</p>;
  }
  return (
    <div>
      <Button size="small" busy={isBusy} onClick={() => void run()}>
        {t.allowRemote}
      </Button>
      <Refused refusal={refusal}>{t.remoteNotAllowed}</Refused>
    </div>
  );
}

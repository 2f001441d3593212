import { useStore } from '../../state/createStore.ts';
import { drafts } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import './NowLines.css';

/** Messages that were sent before the chat could take them. */
export function Held({ chatId }: { chatId: string }) {
  const { t } = useSpeech();
  useStore(drafts, all => all.get(chatId)?.onTheWay);
  return drafts.heldIn(chatId).map(({ id, text }) => (
    <div key={id} className="NowLine" role="status">
      <i />
      <span>{t.goesNext(text)}</span>
    </div>
  ));
}

import { record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { offered } from '../../page/offered.ts';
import { useStore } from '../../state/createStore.ts';
import { outbox } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import './NowLines.css';

const readName = record({ name: text() });
/** Of files that were sent without a word. */
const attachedNames = (bags: readonly string[]): string =>
  bags
    .flatMap(bag => offered.attachments.flatMap(kind => kind.shown?.(bag) ?? []))
    .flatMap(file => readName(file)?.name ?? [])
    .join(', ');

/** Messages that wait behind something. */
export function Held({ chatId }: { chatId: string }) {
  const { t } = useSpeech();
  const ids = useStore(outbox.now, () =>
    outbox
      .waitingIn(chatId)
      .map(one => one.id)
      .join(),
  );
  if (ids === '') return null;
  return outbox.waitingIn(chatId).map(({ id, text: said, bags }) => (
    <div key={id} className="NowLine" role="status">
      <i />
      <span>{t.goesNext(said.trim() || attachedNames(bags))}</span>
    </div>
  ));
}

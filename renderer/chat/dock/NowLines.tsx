import { useState } from 'react';
import { IconButton } from '../../design/IconButton.tsx';
import { ChevronRightIcon, CloseIcon } from '../../design/icons.tsx';
import { useAction } from '../../page/answers.ts';
import { ongoingWork } from '../../page/asks.ts';
import { HandLine } from '../../page/HandLine.tsx';
import { openView } from '../../page/openView.ts';
import type { OngoingWork } from '../../page/slots.ts';
import { useStore } from '../../state/createStore.ts';
import { useText } from '../../words/useWords.ts';
import './NowLines.css';
import { chats } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';

/** It leads nowhere and stops nothing, such as what the person has added: folded away it would say nothing. */
const isOnlyRead = ({ view, stop }: OngoingWork) => !view && !stop;

/** What goes on beside the answer of this chat. Several fold into one line. */
export function NowLines({ conversationId }: { conversationId: string | null }) {
  const { t } = useSpeech();
  const list = useStore(ongoingWork, held => held.list);
  const [isOpen, setOpen] = useState(false);
  const newestRun = useStore(chats, () => {
    const { isLoaded, messages } = chats.of(conversationId ?? '');
    return isLoaded ? (messages.findLast(one => one.runId)?.runId ?? '') : null;
  });
  const own = list.filter(
    ({ chat, runId }) =>
      chat === null || (chat === conversationId && (!runId || (newestRun !== null && runId !== newestRun))),
  );
  const hands = own.flatMap(({ id, hand }) => (hand ? [{ id, hand }] : []));
  const told = own.filter(one => !one.hand && isOnlyRead(one));
  const lines = own.filter(one => !one.hand && !isOnlyRead(one));
  return (
    <>
      {told.map(one => (
        <NowLine key={one.id} {...one} />
      ))}
      {lines.length > 1 && (
        <button type="button" className="NowLine" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <i />
          <span>{t.running(lines.length)}</span>
          <ChevronRightIcon size={14} />
        </button>
      )}
      {(lines.length === 1 || isOpen) && lines.map(one => <NowLine key={one.id} {...one} />)}
      {hands.map(({ id, hand }) => (
        <div key={id} className="NowLine-hand">
          <HandLine hand={hand} />
        </div>
      ))}
    </>
  );
}

function NowLine({ words, about, progress, view, stop }: OngoingWork) {
  const { t } = useSpeech();
  const stopping = useAction(async () => (await stop?.()) ?? true);
  const say = useText();
  const text = (
    <>
      <i />
      <span>{say(words)}</span>
      {about && <small className="NowLine-about">{say(about)}</small>}
      {progress && <small>{t.doneOf(...progress)}</small>}
    </>
  );
  return (
    <div className="NowLine">
      {view ? (
        <button type="button" onClick={() => openView(...view)}>
          {text}
        </button>
      ) : (
        text
      )}
      {stop && (
        <IconButton
          size="small"
          icon={CloseIcon}
          label={t.stopThis(say(words))}
          side="top"
          disabled={stopping.isBusy}
          onClick={() => void stopping.run()}
        />
      )}
    </div>
  );
}

import { lazy, useEffect } from 'react';
import { IconButton } from '../design/IconButton.tsx';
import { CloseIcon, DeviceIcon, FileIcon } from '../design/icons.tsx';
import { openView } from '../page/openView.ts';
import type { InField } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useText, useWords } from '../words/useWords.ts';
import { attachmentWords, documentTrouble, handlingWords, sizeText } from './attachmentWords.ts';
import { cloudParse } from './state/cloudParse.ts';
import { dismissRefusals, localDocuments, openDocuments, removeDocument } from './state/localDocuments.ts';
import { chosenFiles } from './state/stores.ts';

/** Documents that runs of this chat read where they lie. They stay with the chat, not with a message. */
export function DocumentChips({ chat }: { chat: string }) {
  const t = useWords(attachmentWords);
  const say = useText();
  const held = useStore(localDocuments, all => all.get(chat));
  useEffect(() => void openDocuments(chat), [chat]);
  if (!held || held.files.length + held.refused.length === 0) return null;
  return (
    <ul className="FileChips" aria-label={t.staysHere}>
      {held.files.map(({ key, displayName, byteLength }) => (
        <li key={key} className="FileChip" data-here>
          <span className="FileChip-icon">
            <FileIcon />
          </span>
          <button
            type="button"
            className="FileChip-words"
            onClick={() => openView('localDocument', { chat, key, name: displayName })}
          >
            <b title={displayName}>{displayName}</b>
            <small>{t.sizeStays(sizeText(byteLength))}</small>
          </button>
          <IconButton
            size="small"
            side="top"
            icon={CloseIcon}
            label={t.remove(displayName)}
            onClick={() => void removeDocument(chat, key)}
          />
        </li>
      ))}
      {held.refused.map(({ name, code }) => (
        <li key={name} className="FileChip" data-bad>
          <span className="FileChip-icon">
            <FileIcon />
          </span>
          <span className="FileChip-words">
            <b title={name}>{name || t.notAdded}</b>
            <small role="alert">{say(documentTrouble(code))}</small>
          </span>
          <IconButton
            size="small"
            side="top"
            icon={CloseIcon}
            label={t.remove(name || t.notAdded)}
            onClick={() => dismissRefusals(chat)}
          />
        </li>
      ))}
    </ul>
  );
}

/** Before somebody looks for a document in vain: why none can be added. */
function NotReadable({ chat }: { chat: string }) {
  const t = useWords(attachmentWords);
  const { answer, again } = useAnswer(() => api.deviceLocal.availability(chat), chat);
  const isMissing = answer?.strictLocal === true && !answer.available;
  useEffect(() => (isMissing ? api.localRunner.onStatus(again) : undefined), [isMissing, again]);
  if (!isMissing) return null;
  return (
    <p className="HandlingNote" role="status">
      {answer.core === 'on' ? t.notReadableHere : t.notReadableThere}
    </p>
  );
}

const CloudParseNotes = lazy(async () => ({ default: (await import('./CloudParse.tsx')).CloudParseNotes }));

/** Under the field: where what is added here goes. */
export function HandlingNote({ chat, bags }: InField) {
  const say = useText();
  const noticeKey = useStore(localDocuments, all => all.get(chat)?.noticeKey);
  const hasFiles = useStore(chosenFiles, () => bags.some(bag => chosenFiles.count(bag) > 0));
  const words = noticeKey && (noticeKey === 'strict_local' || hasFiles) ? handlingWords[noticeKey] : null;
  const isForAll = useStore(cloudParse, all => (all.get(chat)?.sameFormatConsents.length ?? 0) > 0);
  return (
    <>
      {words && (
        <p className="HandlingNote">
          <DeviceIcon size={13} />
          {say(words)}
        </p>
      )}
      {noticeKey === 'strict_local' && <NotReadable chat={chat} />}
      {isForAll && <CloudParseNotes chat={chat} />}
    </>
  );
}

import { Suspense } from 'react';
import { IconButton } from '../../design/IconButton.tsx';
import { PlusIcon } from '../../design/icons.tsx';
import { Menu, MenuItem } from '../../design/Menu.tsx';
import { offered, useOffered } from '../../page/offered.ts';
import type { AttachmentKind } from '../../page/slots.ts';
import { useStore } from '../../state/createStore.ts';
import { useText } from '../../words/useWords.ts';
import './Attachments.css';
import { outbox } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { focusComposer } from './focusComposer.ts';

const isOffered = ({ isThere }: AttachmentKind) => isThere?.() ?? true;

/** “+” in the message field. */
export function AddButton({ chatId }: { chatId: string }) {
  const { t } = useSpeech();
  const say = useText();
  const kinds = useOffered().attachments.filter(kind => kind.choose && isOffered(kind));
  if (kinds.length === 0) return null;
  return (
    <Menu
      side="top"
      isSteady
      trigger={<IconButton className="Composer-add" icon={PlusIcon} label={t.add} side="top" />}
    >
      {kinds.map(({ id, icon, words, choose }) => (
        <MenuItem
          key={id}
          icon={icon}
          onClick={() => {
            choose?.(chatId);
            focusComposer();
          }}
        >
          {say(words)}
        </MenuItem>
      ))}
    </Menu>
  );
}

/** The bags of the message that is being written. */
const useBags = (chatId: string) => useStore(outbox, () => outbox.bagsOf(chatId));

/** What goes along with the next message. It takes no room while there is nothing. */
export function Chips({ chatId }: { chatId: string }) {
  const kinds = useOffered().attachments.filter(isOffered);
  const bags = useBags(chatId);
  return (
    <div className="Composer-chips">
      {kinds.map(({ id, Chips: Own }) => (
        <Suspense key={id}>
          <Own chat={chatId} bags={bags} />
        </Suspense>
      ))}
    </div>
  );
}

/** What is said under the field. */
export function Notes({ chatId }: { chatId: string }) {
  const kinds = useOffered().attachments.filter(isOffered);
  const bags = useBags(chatId);
  return kinds.map(({ id, Note }) => <Suspense key={id}>{Note && <Note chat={chatId} bags={bags} />}</Suspense>);
}

/** What goes along, and what the person has to settle before it can. */
export function useAttachedThings(chatId: string): { count: number; stops: string | null } {
  const say = useText();
  const { attachments } = useOffered();
  const lying = useBags(chatId).flatMap(bag => attachments.map(kind => kind.of(bag)));
  const [stops] = lying.flatMap(one => one.stops ?? []);
  return { count: lying.reduce((sum, { count }) => sum + count, 0), stops: stops === undefined ? null : say(stops) };
}

/** True when one of the features takes what was dropped or pasted. */
export const takeGiven = (given: DataTransfer | null, chatId: string, how: 'drop' | 'paste'): boolean =>
  given !== null && offered.attachments.some(kind => isOffered(kind) && (kind.take?.(given, chatId, how) ?? false));

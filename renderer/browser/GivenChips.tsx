import { IconButton } from '../design/IconButton.tsx';
import { BrowserIcon, CloseIcon } from '../design/icons.tsx';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './GivenChips.css';
import { browserWords } from './browserWords.ts';
import { dropPage, givenPages, givings } from './givenPages.ts';

export function GivenChips({ chat }: { chat: string }) {
  const t = useWords(browserWords);
  const pages = useStore(givenPages, held => held.get(chat));
  return pages?.map(({ id, title, isTextOnly }) => (
    <div key={id} className="GivenChip">
      <BrowserIcon />
      <b>{title}</b>
      {isTextOnly && <small>{t.textOnly}</small>}
      <IconButton size="small" icon={CloseIcon} label={t.takeAway(title)} onClick={() => dropPage(chat, id)} />
    </div>
  ));
}

export function GivenNote({ chat }: { chat: string }) {
  const t = useWords(browserWords);
  const hasFailed = useStore(givings, held => held.get(chat)?.hasFailed);
  return hasFailed ? (
    <p className="GivenNote" role="alert">
      {t.notRead}
    </p>
  ) : null;
}

import { IconButton } from '../design/IconButton.tsx';
import { BrowserIcon, CloseIcon } from '../design/icons.tsx';
import type { InField } from '../page/slots.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import './GivenChips.css';
import { browserWords } from './browserWords.ts';
import { dropPage, givenPages, givings } from './givenPages.ts';

export function GivenChips({ bags }: InField) {
  const t = useWords(browserWords);
  const held = useStore(givenPages, all => all);
  const pages = bags.flatMap(bag => held.get(bag) ?? []);
  return pages.map(({ id, title, isTextOnly }) => (
    <div key={id} className="GivenChip">
      <BrowserIcon />
      <b>{title}</b>
      {isTextOnly && <small>{t.textOnly}</small>}
      <IconButton size="small" icon={CloseIcon} label={t.takeAway(title)} onClick={() => dropPage(id)} />
    </div>
  ));
}

export function GivenNote({ bags }: InField) {
  const t = useWords(browserWords);
  const hasFailed = useStore(givings, held => bags.some(bag => held.get(bag)?.hasFailed));
  return hasFailed ? (
    <p className="GivenNote" role="alert">
      {t.notRead}
    </p>
  ) : null;
}

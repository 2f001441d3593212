import { type ReactNode, useState } from 'react';
import { Button } from '../../design/Button.tsx';
import { useWords } from '../../words/useWords.ts';
import { connectorsWords } from './connectorsWords.ts';

const FIRST = 20;
const MORE = 200;

export interface ManyProps<T> {
  list: readonly T[];
  /** Stands in the list when there is nothing. */
  none?: ReactNode;
  children(one: T): ReactNode;
}

/** The rows of a list: the first of many, and others once they are asked for. */
export function Many<T>({ list, none, children }: ManyProps<T>) {
  const t = useWords(connectorsWords);
  const [shown, setShown] = useState(FIRST);
  return (
    <ul className="CatalogList">
      {list.length === 0 && <li>{none}</li>}
      {list.slice(0, shown).map(children)}
      {list.length > shown && (
        <li>
          <Button kind="quiet" size="small" onClick={() => setShown(shown + MORE)}>
            {list.length > shown + MORE ? t.showMore : t.showAll(list.length)}
          </Button>
        </li>
      )}
    </ul>
  );
}

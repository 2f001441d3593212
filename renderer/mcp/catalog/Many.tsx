import { type ReactNode, useState } from 'react';
import { Button } from '../../design/Button.tsx';
import { Rows } from '../../design/Rows.tsx';
import { Nothing } from '../../page/Answered.tsx';
import { useWords } from '../../words/useWords.ts';
import { connectorsWords } from './connectorsWords.ts';

const FIRST = 20;
const MORE = 200;

export interface ManyProps<T> {
  list: readonly T[];
  /** What stands there when there is nothing. */
  none?: string;
  /** What fills it then. */
  action?: ReactNode;
  children(one: T): ReactNode;
}

/** The rows of a list: the first of many, and others once they are asked for. */
export function Many<T>({ list, none, action, children }: ManyProps<T>) {
  const t = useWords(connectorsWords);
  const [shown, setShown] = useState(FIRST);
  if (list.length === 0) return <Nothing action={action}>{none}</Nothing>;
  return (
    <Rows>
      {list.slice(0, shown).map(children)}
      {list.length > shown && (
        <li className="CatalogList-more">
          <Button kind="quiet" size="small" onClick={() => setShown(shown + MORE)}>
            {list.length > shown + MORE ? t.showMore : t.showAll(list.length)}
          </Button>
        </li>
      )}
    </Rows>
  );
}

import { useState } from 'react';
import {
  type CatalogSearchItem,
  parseVeskBrellCatalogSearchResponse,
} from '../../../core-adapter/account/userModels.ts';
import { Button } from '../../design/Button.tsx';
import { Dialog } from '../../design/Dialog.tsx';
import { CheckIcon } from '../../design/icons.tsx';
import { SearchField } from '../../design/SearchField.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useSearch } from '../../page/useSearch.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { modelWords } from './modelWords.ts';
import './Catalog.css';

const find = (q: string, cursor?: string) =>
  part(api.modelSelection.userModels({ operation: 'search', q, ...(cursor && { cursor }) }), ({ payload }) =>
    parseVeskBrellCatalogSearchResponse(payload),
  );

export interface CatalogProps {
  open: boolean;
  onClose(): void;
  /** A model was added. The catalog stays open for more. */
  onAdded(): void;
}

/** The models beyond Core's own, from which a person picks some. */
export function Catalog({ open, onClose, onAdded }: CatalogProps) {
  const t = useWords(modelWords);
  const { typed, setTyped, query } = useSearch();
  return (
    <Dialog open={open} onClose={onClose} title={t.catalog} about={t.catalogAbout}>
      <SearchField label={t.searchCatalog} value={typed} onValue={setTyped} />
      <div className="Catalog">
        <Found key={query} query={query} onAdded={onAdded} />
      </div>
    </Dialog>
  );
}

function Found({ query, onAdded }: { query: string } & Pick<CatalogProps, 'onAdded'>) {
  const t = useWords(modelWords);
  const first = useAnswer(() => find(query));
  const [more, setMore] = useState<{ items: readonly CatalogSearchItem[]; nextCursor?: string } | null>(null);
  return (
    <Answered of={first} lines={6}>
      {({ items, nextCursor }) => {
        const all = [...items, ...(more?.items ?? [])];
        const cursor = more ? more.nextCursor : nextCursor;
        const load = async () => {
          const next = await find(query, cursor);
          if (!isRefusal(next)) setMore({ ...next, items: [...(more?.items ?? []), ...next.items] });
        };
        if (all.length === 0) return <Nothing>{t.nothingFound}</Nothing>;
        return (
          <>
            <ul>
              {all.map(item => (
                <Model key={item.modelId} {...item} onAdded={onAdded} />
              ))}
            </ul>
            {cursor && (
              <Button kind="quiet" size="small" onClick={() => void load()}>
                {t.more}
              </Button>
            )}
          </>
        );
      }}
    </Answered>
  );
}

function Model({ modelId, name, provider, added, onAdded }: CatalogSearchItem & Pick<CatalogProps, 'onAdded'>) {
  const t = useWords(modelWords);
  const adding = useAction(() => api.modelSelection.userModels({ operation: 'save', modelId }));
  const add = async () => {
    if (await adding.run()) onAdded();
  };
  return (
    <li>
      <div className="Catalog-model">
        <span className="Catalog-name">
          {name}
          {provider && <span>{provider}</span>}
        </span>
        {added || adding.answer ? (
          <span className="Catalog-added">
            <CheckIcon /> {t.added}
          </span>
        ) : (
          <Button size="small" busy={adding.isBusy} onClick={() => void add()} aria-label={t.addModel(name)}>
            {t.add}
          </Button>
        )}
      </div>
      <Refused refusal={adding.refusal}>{t.notAdded}</Refused>
    </li>
  );
}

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
import { api, isRefusal, type Refusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { modelWords } from './modelWords.ts';
import './Catalog.css';

const find = (q: string, cursor?: string) =>
  part(api.modelSelection.userModels({ operation: 'search', q, ...(cursor && { cursor }) }), ({ payload }) =>
    parseVeskBrellCatalogSearchResponse(payload),
  );

type Page = Exclude<Awaited<ReturnType<typeof find>>, Refusal>;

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
  /** By the place from which each was asked: the same one twice is one page. */
  const [more, setMore] = useState<ReadonlyMap<string, Page>>(new Map());
  const loading = useAction((from: string) => find(query, from));
  return (
    <Answered of={first} lines={6}>
      {held => {
        const pages = [held, ...more.values()];
        const all = pages.flatMap(({ items }) => items);
        const cursor = pages.at(-1)?.nextCursor;
        const load = async (from: string) => {
          const page = await loading.run(from);
          if (page) setMore(before => new Map(before).set(from, page));
        };
        if (all.length === 0) return <Nothing>{t.nothingFound}</Nothing>;
        return (
          <>
            <ul>
              {all.map(item => (
                <Model key={item.modelId} {...item} query={query} onAdded={onAdded} />
              ))}
            </ul>
            {cursor && (
              <Button kind="quiet" size="small" busy={loading.isBusy} onClick={() => void load(cursor)}>
                {t.more}
              </Button>
            )}
            <Refused refusal={loading.refusal}>{t.noMore}</Refused>
          </>
        );
      }}
    </Answered>
  );
}

function Model({ query, onAdded, ...item }: CatalogSearchItem & { query: string } & Pick<CatalogProps, 'onAdded'>) {
  const { modelId, name, provider, added } = item;
  const t = useWords(modelWords);
  const adding = useAction(
    () => api.modelSelection.userModels({ operation: 'save', modelId }),
    async () => {
      const now = await find(name || query);
      if (isRefusal(now)) return null;
      return now.items.find(one => one.modelId === modelId)?.added ?? null;
    },
  );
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

import { type Read, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { SearchField } from '../design/SearchField.tsx';
import { Answered, Nothing } from '../page/Answered.tsx';
import type { ViewProps } from '../page/slots.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { useSearch } from '../page/useSearch.ts';
import { useText, useWords } from '../words/useWords.ts';
import { attachmentWords, troubleText } from './attachmentWords.ts';
import './LocalDocument.css';
import { isGone, readDocument } from './state/localDocuments.ts';

const readRef = record({ chat: text(), key: text(), name: text() });
type DocumentRef = Read<typeof readRef>;

/** What the assistant can read of a document that stays on this computer. */
export default function LocalDocument({ of }: ViewProps) {
  const document = readRef(of);
  return document && <Words key={document.key} document={document} />;
}

/** Longer ones end there. */
const SHOWN_CHARACTERS = 200_000;

function Words({ document }: { document: DocumentRef }) {
  const t = useWords(attachmentWords);
  const say = useText();
  const { typed, setTyped, query } = useSearch();
  const read = useAnswer(() => readDocument(document, query), query);
  if (isGone(read.refusal)) return <Nothing>{say(troubleText(read.refusal))}</Nothing>;
  return (
    <div className="LocalDocument">
      <SearchField label={t.search} value={typed} onValue={setTyped} />
      <Answered of={read} lines={8}>
        {({ text: words }) =>
          words.trim() === '' ? (
            <Nothing>{query ? t.notFound : t.noText}</Nothing>
          ) : (
            <>
              <p className="LocalDocument-text">{words}</p>
              {words.length >= SHOWN_CHARACTERS && <Nothing>{t.onlyBeginning}</Nothing>}
            </>
          )
        }
      </Answered>
    </div>
  );
}

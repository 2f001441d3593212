/** A draft as an agent would put it. The person's own words come back with one click. */
import { useState } from 'react';
import { readRewritten } from '../../../core-adapter/knowledge/agentFacts.ts';
import { record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { drafts } from '../../chat/state/stores.ts';
import { Button } from '../../design/Button.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { askAgent } from './area.ts';
import { areaWords } from './areaWords.ts';

const readRef = record({ chat: text(512), veskId: text(64) });

export function RewriteView({ of }: ViewProps) {
  const t = useWords(areaWords);
  const { chat = '', veskId } = readRef(of) ?? {};
  const [draft] = useState(() => drafts.get().get(chat)?.text ?? '');
  const now = useStore(drafts, held => held.get(chat)?.text ?? '');
  const asked = useAnswer(
    async () =>
      draft.trim() === '' ? { text: '' } : part(askAgent('assist.rewrite', { veskId, draft }), readRewritten),
    draft,
  );
  return (
    <div className="VaultView">
      <Answered of={asked}>
        {({ text: better }) => {
          if (better === '') return <Nothing>{t.noDraft}</Nothing>;
          return (
            <>
              <p className="Knowledge-source">{better}</p>
              <div>
                {now === better ? (
                  <Button onClick={() => drafts.write(chat, draft)}>{t.takeBack}</Button>
                ) : (
                  // What was written since would be lost.
                  <Button kind="primary" disabled={now !== draft} onClick={() => drafts.write(chat, better)}>
                    {t.useIt}
                  </Button>
                )}
              </div>
            </>
          );
        }}
      </Answered>
    </div>
  );
}

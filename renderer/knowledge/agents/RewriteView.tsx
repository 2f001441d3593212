/** A draft as an agent would put it. The person's own words come back with one click. */
import { useState } from 'react';
import { readRewritten } from '../../../core-adapter/knowledge/agentFacts.ts';
import { record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { asSeen } from '../../../shared/shownText.ts';
import { outbox } from '../../chat/state/stores.ts';
import { Button } from '../../design/Button.tsx';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { losesOnReload } from '../../page/busy.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import '../parts/Knowledge.css';
import { askAgent } from './area.ts';
import { areaWords } from './areaWords.ts';

const readRef = record({ chat: text(512), veskId: text(64) });

/** What the person had written, by the chat, while the other version stands in the field. */
const replaced = new Map<string, { mine: string; better: string }>();
const { textOf } = outbox;
const mineIn = (chat: string) => {
  const held = replaced.get(chat);
  return held?.better === textOf(chat) ? held : null;
};
losesOnReload(() => [...replaced.keys()].some(chat => mineIn(chat) !== null));

export function RewriteView({ of }: ViewProps) {
  const t = useWords(areaWords);
  const { chat = '', veskId } = readRef(of) ?? {};
  const [draft, setDraft] = useState(() => mineIn(chat)?.mine ?? textOf(chat));
  const now = useStore(outbox, () => textOf(chat));
  const asked = useAnswer(async () => {
    const known = mineIn(chat);
    if (known || draft.trim() === '') return { text: known?.better ?? '' };
    return part(askAgent('assist.rewrite', { veskId, draft }), readRewritten);
  }, draft);
  return (
    <div className="VaultView">
      <Answered of={asked}>
        {({ text }) => {
          const better = asSeen(text);
          if (better === '' && now.trim() === '') return <Nothing>{t.noDraft}</Nothing>;
          return (
            <>
              <p className="Knowledge-source">{better}</p>
              <div>
                {now === better && <Button onClick={() => outbox.write(chat, draft)}>{t.takeBack}</Button>}
                {now === draft && (
                  <Button
                    kind="primary"
                    onClick={() => {
                      replaced.set(chat, { mine: draft, better });
                      outbox.write(chat, better);
                    }}
                  >
                    {t.useIt}
                  </Button>
                )}
                {/* What was written since would be lost. */}
                {now !== better && now !== draft && <Button onClick={() => setDraft(now)}>{t.rewrite}</Button>}
              </div>
            </>
          );
        }}
      </Answered>
    </div>
  );
}

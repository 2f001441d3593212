import { useEffect, useState } from 'react';
import { assistantAttachmentCloudParseChipState } from '../../core-adapter/attachments/cloudParseState.ts';
import { Button } from '../design/Button.tsx';
import type { Refusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { useWords } from '../words/useWords.ts';
import { attachmentWords } from './attachmentWords.ts';
import { chatNow } from './FetchButton.tsx';
import { cloudParse, lookAtCloudParse, withdrawForDocument, withdrawForFormat } from './state/cloudParse.ts';

/** Beside a document of a message: what the person has decided about it, and how to take that back. */
export default function CloudParseMark({ attachmentId }: { attachmentId: string }) {
  const t = useWords(attachmentWords);
  const [chat] = useState(chatNow);
  useEffect(() => lookAtCloudParse(chat), [chat]);
  const item = useStore(cloudParse, all =>
    all.get(chat)?.attachments.find(document => document.attachmentId === attachmentId),
  );
  if (!item) return null;
  const { original, decision, decisionScope } = assistantAttachmentCloudParseChipState(item);
  if (original !== 'retained') return <small>{t[original]}</small>;
  if (decision === 'ask_next_time') return null;
  return (
    <>
      <small>{t[decision]}</small>
      {decisionScope === 'document' && (
        <Withdraw
          words={decision === 'granted' ? t.withdraw : t.askAgain}
          run={() => withdrawForDocument(chat, item)}
        />
      )}
    </>
  );
}

/** Under the message field: what holds for all documents of a kind, also for those that are added next. */
export function CloudParseNotes({ chat }: { chat: string }) {
  const t = useWords(attachmentWords);
  const consents = useStore(cloudParse, all => all.get(chat)?.sameFormatConsents);
  return consents?.map(({ format }) => (
    <p key={format} className="HandlingNote">
      {t.grantedForAll(format.toUpperCase())}
      <Withdraw words={t.withdraw} run={() => withdrawForFormat(chat, format)} />
    </p>
  ));
}

function Withdraw({ words, run }: { words: string; run(): Promise<Refusal | null> }) {
  const t = useWords(attachmentWords);
  const [state, setState] = useState<'ready' | 'busy' | 'failed'>('ready');
  async function withdraw() {
    setState('busy');
    setState((await run()) ? 'failed' : 'ready');
  }
  return (
    <>
      {state === 'failed' && <small role="alert">{t.notWithdrawn}</small>}
      <Button size="small" kind="quiet" busy={state === 'busy'} onClick={() => void withdraw()}>
        {words}
      </Button>
    </>
  );
}

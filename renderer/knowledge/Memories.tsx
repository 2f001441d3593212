import { useEffect, useState } from 'react';
import type { Memory } from '../../core-adapter/knowledge/memories.ts';
import { MEMORY_CONTENT_MAX, MEMORY_KINDS, MEMORY_SENSITIVITIES } from '../../core-contracts/knowledge/memory.ts';
import { nullable, orNull, record } from '../../shared/reading/read.ts';
import { count, oneOf, text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { FormDialog } from '../design/FormDialog.tsx';
import { BookIcon, PlusIcon, SparkIcon } from '../design/icons.tsx';
import { MenuItem } from '../design/Menu.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { SearchField } from '../design/SearchField.tsx';
import { SelectField } from '../design/Select.tsx';
import { TextArea } from '../design/TextArea.tsx';
import { Answered, isOutdated, Nothing, Refused } from '../page/Answered.tsx';
import { useAction } from '../page/answers.ts';
import { MoreMenu } from '../page/MoreMenu.tsx';
import { openView } from '../page/openView.ts';
import { useFields } from '../page/typed/useFields.ts';
import { isAddedApart } from '../page/useAnswer.ts';
import { useTitleOf } from '../page/useTitleOf.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { knowledgeWords } from './knowledgeWords.ts';
import { EVERYWHERE, ReachChoice, readReach } from './parts/ReachChoice.tsx';
import { reachWords } from './parts/reachWords.ts';
import { memories } from './stores.ts';
import { wikiWords } from './wiki/wikiWords.ts';

/** What was proposed and waits for a word. */
export function WaitingMemories() {
  const t = useWords(knowledgeWords);
  const waiting = useStore(memories, held => held.waiting);
  if (waiting.length === 0) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.shouldRemember}</h2>
      </div>
      <Rows isWhole>
        {waiting.map(memory => (
          <WaitingMemory key={memory.id} memory={memory} />
        ))}
      </Rows>
    </section>
  );
}

function WaitingMemory({ memory: { id, content, conversationId } }: { memory: Memory }) {
  const t = useWords(knowledgeWords);
  const titleOf = useTitleOf();
  const chat = useStore(conversations, held => held.list?.find(one => one.id === conversationId));
  const deciding = useAction(memories.decide);
  return (
    <Row
      is="turn"
      icon={SparkIcon}
      title={content}
      about={chat && t.fromChat(titleOf(chat))}
      below={<Refused refusal={deciding.refusal}>{t.notDone}</Refused>}
    >
      <Button size="small" kind="primary" busy={deciding.isBusy} onClick={() => void deciding.run(id, 'confirm')}>
        {t.remember}
      </Button>
      <Button size="small" disabled={deciding.isBusy} onClick={() => void deciding.run(id, 'reject')}>
        {t.dont}
      </Button>
    </Row>
  );
}

export function Memories() {
  const t = useWords(knowledgeWords);
  const kept = useStore(memories, held => held.kept);
  const refusal = useStore(memories, held => held.refusal);
  const hasMore = useStore(memories, held => held.hasMore);
  const query = useStore(memories, held => held.query);
  const [open, setOpen] = useState<Memory | 'new' | null>(null);
  const loading = useAction(memories.loadMore);
  useEffect(() => {
    void memories.load();
    return () => void (memories.get().query && memories.search(''));
  }, []);
  const asked = { answer: kept, refusal, isAsking: false, again: () => void memories.load() };
  const isNone = kept?.length === 0 && query.trim() === '';
  const add = (
    <Button size="small" kind="quiet" icon={PlusIcon} aria-label={t.addMemory} onClick={() => setOpen('new')}>
      {t.add}
    </Button>
  );
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.remembered}</h2>
        {isAddedApart(asked, isNone) && add}
      </div>
      <Answered of={asked}>
        {list => (
          <>
            {(list.length > 5 || query !== '') && (
              <SearchField label={t.search} value={query} onValue={memories.search} />
            )}
            {list.length === 0 ? (
              <Nothing action={isNone && add}>{isNone ? t.noMemories : t.noneFound}</Nothing>
            ) : (
              <Rows isWhole>
                {list.map(memory => (
                  <KeptMemory key={memory.id} memory={memory} onChange={() => setOpen(memory)} />
                ))}
              </Rows>
            )}
          </>
        )}
      </Answered>
      {hasMore && (
        <Button size="small" kind="quiet" busy={loading.isBusy} onClick={() => void loading.run()}>
          {t.showMore}
        </Button>
      )}
      {open && <MemoryDialog memory={open === 'new' ? null : open} onClose={() => setOpen(null)} />}
    </section>
  );
}

function KeptMemory({ memory, onChange }: { memory: Memory; onChange(): void }) {
  const t = useWords(knowledgeWords);
  const wiki = useWords(wikiWords);
  const reaches = useWords(reachWords);
  const { id, content, kind, scope, sensitivity, revision } = memory;
  const forgetting = useAction(memories.forget);
  async function forget() {
    const isSure = await api.dialog.confirmChoice({
      message: t.sureToForget(content.length > 200 ? `${content.slice(0, 200)}…` : content),
      confirmLabel: t.forget,
      destructive: true,
    });
    if (isSure) await forgetting.run(memory);
  }
  return (
    <Row
      isBusy={forgetting.isBusy}
      icon={BookIcon}
      title={content}
      about={[
        t[kind],
        scope !== 'user' && reaches[`only_${scope}`],
        sensitivity !== 'general' && t[`is_${sensitivity}`],
      ]
        .filter(Boolean)
        .join(' · ')}
      below={<Refused refusal={forgetting.refusal}>{t.notDone}</Refused>}
    >
      <MoreMenu of={content}>
        {revision !== undefined && <MenuItem onClick={onChange}>{t.change}</MenuItem>}
        <MenuItem onClick={() => openView('graph', { focus: `memory:${id}` })}>{wiki.related}</MenuItem>
        <MenuItem onClick={() => void forget()}>{t.forget}</MenuItem>
      </MoreMenu>
    </Row>
  );
}

const readFields = record({
  content: text(undefined, 0),
  kind: oneOf(MEMORY_KINDS),
  sensitivity: oneOf(MEMORY_SENSITIVITIES),
  reach: readReach,
  /** Of the memory as it was when the change began. */
  revision: nullable(count),
  /** Of a new one that was saved, and then written on. */
  made: orNull(text()),
});

function MemoryDialog({ memory, onClose }: { memory: Memory | null; onClose(): void }) {
  const t = useWords(knowledgeWords);
  const { fields, change, forget, send, saved } = useFields('memory', memory?.id, readFields, () => ({
    content: memory?.content ?? '',
    kind: memory?.kind ?? 'fact',
    sensitivity: memory?.sensitivity ?? 'general',
    reach: EVERYWHERE,
    made: null,
    revision: memory?.revision ?? null,
  }));
  const { content, kind, sensitivity, reach } = fields;
  const id = memory?.id ?? fields.made;
  const [isPersonal, isLimited] = [sensitivity !== 'general', reach.scope !== 'user'];
  const saving = useAction(async ({ revision, reach, content, kind, sensitivity }: typeof fields) => {
    const draft = { content, kind, sensitivity };
    const refusal = await (id === null
      ? memories.add(draft, reach)
      : memories.correct({ ...memory, id, ...(revision !== null && { revision }) }, draft));
    return refusal ?? { isSaved: true };
  });
  const { refusal } = saving;
  async function save() {
    if (!(await send(content, () => saving.run(fields)))) return;
    // What was typed since is a change of what is remembered now.
    const isIt = (one: Memory) => (id === null ? one.content.trim() === content.trim() : one.id === id);
    const now = memories.get().kept?.find(isIt);
    if (saved(fields, now && { made: now.id, revision: now.revision ?? null })) onClose();
  }
  return (
    <FormDialog
      className="Knowledge-form"
      title={id === null ? t.addMemory : t.changeMemory}
      isWhole={content.trim() !== ''}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={save}
    >
      <TextArea
        label={t.content}
        rows={4}
        maxLength={MEMORY_CONTENT_MAX}
        value={content}
        onValue={value => change({ content: value })}
      />
      <div className="Knowledge-choices">
        {id === null && (
          <SelectField<Memory['kind']>
            label={t.kind}
            value={kind}
            options={MEMORY_KINDS.map(value => ({ value, label: t[value] }))}
            onValue={value => change({ kind: value })}
          />
        )}
        <SelectField<Memory['sensitivity']>
          label={t.sensitivity}
          value={sensitivity}
          options={MEMORY_SENSITIVITIES.map(value => ({ value, label: t[`is_${value}`] }))}
          onValue={value => change({ sensitivity: value })}
          disabled={isLimited}
        />
        {id === null && <ReachChoice value={reach} onValue={value => change({ reach: value })} disabled={isPersonal} />}
      </div>
      {id === null && (isPersonal || isLimited) && <small>{t.personalIsEverywhere}</small>}
      <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
        {t.notDone}
      </Refused>
    </FormDialog>
  );
}

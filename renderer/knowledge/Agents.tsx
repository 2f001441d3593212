import { useEffect, useState } from 'react';
import { readAppearance } from '../../core-adapter/knowledge/agentFacts.ts';
import type { NamedAgent } from '../../core-adapter/knowledge/agents.ts';
import { nullable, record } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { FormDialog } from '../design/FormDialog.tsx';
import { PlusIcon } from '../design/icons.tsx';
import { TextArea } from '../design/TextArea.tsx';
import { TextField } from '../design/TextField.tsx';
import { Nothing, Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
import { useFields } from '../page/typed/useFields.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { api } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { AgentFace } from './agents/AgentFace.tsx';
import { askAgent } from './agents/area.ts';
import { agentWords } from './agentWords.ts';
import { agentResult } from './parts/results.ts';
import { agents } from './stores.ts';

export function NamedAgents() {
  const t = useWords(agentWords);
  const isThere = useStore(agents, held => held.isThere);
  const list = useStore(agents, held => held.list);
  const own = useStore(agents, held => held.own);
  const { answer: looks } = useAnswer(() => part(askAgent('appearance.get'), readAppearance));
  useEffect(() => void agents.load(), []);
  const [isOpen, setOpen] = useState(false);
  if (!isThere) return null;
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.agents}</h2>
        <Button size="small" kind="quiet" icon={PlusIcon} onClick={() => setOpen(true)}>
          {t.add}
        </Button>
      </div>
      {list.length === 0 && <Nothing>{t.about}</Nothing>}
      {(own || list.length > 0) && (
        <ul className="Knowledge-list">
          {[...(own ? [own] : []), ...list].map(({ id, name, title, accent, isDefault }) => (
            <li key={id}>
              <AgentFace style={looks?.style} accent={accent} />
              <div className="Knowledge-words">
                <p>{name}</p>
                {(title || isDefault) && <small>{title ?? t.yours}</small>}
              </div>
              <Button size="small" onClick={() => route.openPlace('agents', id)}>
                {t.look}
              </Button>
            </li>
          ))}
        </ul>
      )}
      {isOpen && <AgentDialog agent={null} onClose={() => setOpen(false)} />}
    </section>
  );
}

const anyText = text(undefined, 0);
const readFields = record({
  name: anyText,
  title: anyText,
  addressAs: anyText,
  rules: anyText,
  /** Of the agent as it was when the change began. */
  revision: nullable(count),
  /** The same for each try, so that a lost answer makes no second agent. */
  idempotencyKey: text(),
});

export function AgentDialog({ agent, onClose }: { agent: NamedAgent | null; onClose(): void }) {
  const t = useWords(agentWords);
  const { fields, change, forget } = useFields('agent', agent?.id, readFields, () => ({
    name: agent?.name ?? '',
    title: agent?.title ?? '',
    addressAs: agent?.addressAs ?? '',
    rules: agent?.standingRules ?? '',
    revision: agent?.revision ?? null,
    idempotencyKey: crypto.randomUUID(),
  }));
  const { name, title, addressAs, rules, revision, idempotencyKey } = fields;
  const saving = useAction(async () => {
    const orNone = (text: string) => (text.trim() === '' ? (agent ? null : undefined) : text);
    const profile = { name, title: orNone(title), addressAs: orNone(addressAs), standingRules: orNone(rules) };
    return agentResult(
      agent
        ? api.veskArea.request('space.updateProfile', {
            ...profile,
            veskId: agent.id,
            expectedRevision: revision ?? undefined,
          })
        : api.veskArea.request('space.create', { ...profile, idempotencyKey }),
    );
  });
  const { refusal } = saving;
  const close = () => {
    onClose();
    forget();
  };
  return (
    <FormDialog
      className="Knowledge-form"
      title={agent ? t.edit : t.add}
      isWhole={name.trim() !== ''}
      isBusy={saving.isBusy}
      onClose={close}
      onSend={async () => {
        const saved = await saving.run();
        await agents.load();
        if (saved) close();
      }}
    >
      <TextField label={t.name} value={name} maxLength={80} onValue={value => change({ name: value })} />
      <TextField label={t.title} value={title} maxLength={80} onValue={value => change({ title: value })} />
      <TextField label={t.addressAs} value={addressAs} maxLength={80} onValue={value => change({ addressAs: value })} />
      <TextArea label={t.rules} rows={4} maxLength={4_000} value={rules} onValue={value => change({ rules: value })} />
      <Refused refusal={refusal} known={refusal?.status === 409 && t.changedElsewhere}>
        {t.notSaved}
      </Refused>
    </FormDialog>
  );
}

import { useEffect, useState } from 'react';
import { readAppearance } from '../../core-adapter/knowledge/agentFacts.ts';
import type { NamedAgent } from '../../core-adapter/knowledge/agents.ts';
import { Button } from '../design/Button.tsx';
import { FormDialog } from '../design/FormDialog.tsx';
import { PlusIcon } from '../design/icons.tsx';
import { TextField } from '../design/TextField.tsx';
import { Nothing, Refused } from '../page/Answered.tsx';
import { part, useAction } from '../page/answers.ts';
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

export function AgentDialog({ agent, onClose }: { agent: NamedAgent | null; onClose(): void }) {
  const t = useWords(agentWords);
  // The same for each try, so that a lost answer makes no second agent.
  const [idempotencyKey] = useState(() => crypto.randomUUID());
  const [name, setName] = useState(agent?.name ?? '');
  const [title, setTitle] = useState(agent?.title ?? '');
  const [addressAs, setAddress] = useState(agent?.addressAs ?? '');
  const [rules, setRules] = useState(agent?.standingRules ?? '');
  const saving = useAction(async () => {
    const orNone = (text: string) => (text.trim() === '' ? (agent ? null : undefined) : text);
    const profile = { name, title: orNone(title), addressAs: orNone(addressAs), standingRules: orNone(rules) };
    const { id: veskId, revision: expectedRevision } = agent ?? {};
    return agentResult(
      agent
        ? api.veskArea.request('space.updateProfile', { ...profile, veskId, expectedRevision })
        : api.veskArea.request('space.create', { ...profile, idempotencyKey }),
    );
  });
  const { refusal } = saving;
  return (
    <FormDialog
      className="Knowledge-form"
      title={agent ? t.edit : t.add}
      isWhole={name.trim() !== ''}
      isBusy={saving.isBusy}
      onClose={onClose}
      onSend={async () => {
        const saved = await saving.run();
        await agents.load();
        if (saved) onClose();
      }}
    >
      <TextField label={t.name} value={name} maxLength={80} onValue={setName} />
      <TextField label={t.title} value={title} maxLength={80} onValue={setTitle} />
      <TextField label={t.addressAs} value={addressAs} maxLength={80} onValue={setAddress} />
      <label className="Knowledge-text">
        {t.rules}
        <textarea rows={4} maxLength={4_000} value={rules} onChange={event => setRules(event.target.value)} />
      </label>
      <Refused refusal={refusal} known={refusal?.status === 409 && t.changedElsewhere}>
        {t.notSaved}
      </Refused>
    </FormDialog>
  );
}

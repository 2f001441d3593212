import { useEffect, useState } from 'react';
import { readAppearance } from '../../core-adapter/knowledge/agentFacts.ts';
import type { NamedAgent } from '../../core-adapter/knowledge/agents.ts';
import { sameJson } from '../../shared/json.ts';
import { nullable, orNull, record } from '../../shared/reading/read.ts';
import { count, text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { FormDialog } from '../design/FormDialog.tsx';
import { PlusIcon } from '../design/icons.tsx';
import { Row, Rows } from '../design/Rows.tsx';
import { TextArea } from '../design/TextArea.tsx';
import { TextField } from '../design/TextField.tsx';
import { isOutdated, Nothing, Refused } from '../page/Answered.tsx';
import { isSo, part, useAction } from '../page/answers.ts';
import { useFields } from '../page/typed/useFields.ts';
import { useAnswer } from '../page/useAnswer.ts';
import { ask, isRefusal } from '../state/bridge.ts';
import { useStore } from '../state/createStore.ts';
import { route } from '../state/stores.ts';
import { useWords } from '../words/useWords.ts';
import { AgentFace } from './agents/AgentFace.tsx';
import { askAgent } from './agents/area.ts';
import { agentWords } from './agentWords.ts';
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
  const add = (
    <Button size="small" kind="quiet" icon={PlusIcon} onClick={() => setOpen(true)}>
      {t.add}
    </Button>
  );
  return (
    <section>
      <div className="Knowledge-head">
        <h2>{t.agents}</h2>
        {list.length > 0 && add}
      </div>
      {list.length === 0 && <Nothing action={add}>{t.about}</Nothing>}
      {(own || list.length > 0) && (
        <Rows isWhole>
          {[...(own ? [own] : []), ...list].map(({ id, name, title, accent, isDefault }) => (
            <Row
              key={id}
              mark={<AgentFace style={looks?.style} accent={accent} />}
              title={name}
              about={title ?? (isDefault && t.yours)}
            >
              <Button size="small" onClick={() => route.openPlace('agents', id)}>
                {t.look}
              </Button>
            </Row>
          ))}
        </Rows>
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
  /** Of a new one that was saved, and then written on. */
  made: orNull(text()),
});

const wordsOf = ({ name, title, addressAs, standingRules }: NamedAgent) => [name, title, addressAs, standingRules];

export function AgentDialog({ agent, onClose }: { agent: NamedAgent | null; onClose(): void }) {
  const t = useWords(agentWords);
  const { fields, change, forget, send, saved } = useFields('agent', agent?.id, readFields, () => ({
    name: agent?.name ?? '',
    title: agent?.title ?? '',
    addressAs: agent?.addressAs ?? '',
    rules: agent?.standingRules ?? '',
    revision: agent?.revision ?? null,
    idempotencyKey: crypto.randomUUID(),
    made: null,
  }));
  const { name, title, addressAs, rules } = fields;
  // For the key of other words Core would only repeat what it has answered to those.
  const write = (part: Partial<typeof fields>) => change({ ...part, idempotencyKey: crypto.randomUUID() });
  const veskId = agent?.id ?? fields.made;
  const isIt = (one: NamedAgent) =>
    (veskId === null || one.id === veskId) &&
    one.name === name.trim() &&
    (one.title ?? '') === title.trim() &&
    (one.addressAs ?? '') === addressAs.trim() &&
    (one.standingRules ?? '') === rules.trim();
  const [begun] = useState(agent);
  const saving = useAction(
    async ({ name, title, addressAs, rules, revision, idempotencyKey }: typeof fields) => {
      const orNone = (text: string) => (text.trim() === '' ? (veskId === null ? undefined : null) : text);
      // Only what differs: a part that this window could not read is none that was emptied.
      const changed = (text: string, before = '') => (agent && text === before ? undefined : orNone(text));
      const profile = {
        name,
        title: changed(title, agent?.title),
        addressAs: changed(addressAs, agent?.addressAs),
        standingRules: changed(rules, agent?.standingRules),
      };
      if (veskId === null) return askAgent('space.create', { ...profile, idempotencyKey });
      const update = (expectedRevision = revision ?? undefined) =>
        ask(askAgent('space.updateProfile', { ...profile, veskId, expectedRevision }));
      const answer = await update();
      if (!isRefusal(answer) || !isOutdated(answer) || begun?.revision !== revision) return answer;
      // Its colour counts as well, which the person may have chosen right before. Only other words would be lost.
      const now = (await agents.load())?.find(one => one.id === veskId);
      return now && sameJson(wordsOf(now), wordsOf(begun!)) ? update(now.revision) : answer;
    },
    () => isSo(agents.load, all => all.some(isIt)),
  );
  const { refusal } = saving;
  async function save() {
    const done = await send(name, () => saving.run(fields));
    const now = (await agents.load())?.find(isIt);
    // What was typed since is a change of the agent that there is now.
    if (done && saved(fields, now && { made: now.id, revision: now.revision ?? null })) onClose();
  }
  return (
    <FormDialog
      className="Knowledge-form"
      title={veskId === null ? t.add : t.edit}
      isWhole={name.trim() !== ''}
      onClose={() => {
        onClose();
        forget();
      }}
      onSend={save}
    >
      <TextField label={t.name} value={name} maxLength={80} onValue={value => write({ name: value })} />
      <TextField label={t.title} value={title} maxLength={80} onValue={value => write({ title: value })} />
      <TextField label={t.addressAs} value={addressAs} maxLength={80} onValue={value => write({ addressAs: value })} />
      <TextArea label={t.rules} rows={4} maxLength={4_000} value={rules} onValue={value => write({ rules: value })} />
      <Refused refusal={refusal} known={isOutdated(refusal) && t.changedElsewhere}>
        {t.notSaved}
      </Refused>
    </FormDialog>
  );
}

import { useState } from 'react';
import {
  type ModelPreference,
  readModelRoutingPreferences,
} from '../../../core-adapter/account/modelRoutingPreferences.ts';
import type { ModelOption } from '../../../core-adapter/account/modelSelection.ts';
import type { EffortTier } from '../../../core-contracts/account/effortTiers.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { part, useAction } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { aboutEffort, aboutModel } from './modelFacts.ts';
import { modelWords } from './modelWords.ts';

/** Core chooses. */
const AUTO = '';

const preference = ({ payload }: IpcAnswer) => readModelRoutingPreferences(payload);

/** With which model a new chat begins, and how much it thinks. */
export function NewChats({ options }: { options: readonly ModelOption[] }) {
  const asked = useAnswer(() => part(api.modelSelection.preference({ scope: 'all', method: 'GET' }), preference));
  return (
    <Answered of={asked} lines={2}>
      {({ newChatDefault }) => <Choice options={options} held={newChatDefault} />}
    </Answered>
  );
}

interface Wish {
  modelId: string;
  effortTier: EffortTier | null;
}

function Choice({ options, held }: { options: readonly ModelOption[]; held: ModelPreference | null }) {
  const t = useWords(modelWords);
  const [wish, setWish] = useState<Wish | null>(null);
  const saving = useAction(async ({ modelId, effortTier }: Wish) => {
    const call = modelId === AUTO ? { method: 'DELETE' } : { method: 'PUT', body: { modelId, effortTier } };
    return part(api.modelSelection.preference({ scope: 'new_chat_default', ...call }), preference);
  });
  const save = (next: Wish) => {
    setWish(next);
    void saving.run(next);
  };
  const saved = saving.answer ? saving.answer.newChatDefault : held;
  const shown = (saving.isBusy ? wish : saved) ?? { modelId: AUTO, effortTier: null };
  const { modelId, effortTier } = shown;
  const option = options.find(one => one.modelId === modelId);
  const tiers = option?.effortTiers ?? [];
  const models = [
    { value: AUTO, label: t.auto, detail: t.autoAbout },
    ...options.map(one => {
      const detail = aboutModel(one, t);
      return { value: one.modelId, label: one.displayLabel, ...(detail && { detail }) };
    }),
    // Chosen once and not offered any more.
    ...(modelId !== AUTO && !option ? [{ value: modelId, label: modelId }] : []),
  ];
  return (
    <>
      <CardRow label={t.newChats} about={t.newChatsAbout}>
        <Select
          label={t.newChats}
          value={modelId}
          options={models}
          onValue={next => save({ modelId: next, effortTier: null })}
        />
      </CardRow>
      {tiers.length > 1 && (
        <CardRow label={t.effort} about={t.effortAbout}>
          <Select
            label={t.effort}
            value={effortTier ?? option?.defaultEffortTier ?? tiers[0]!}
            options={tiers.map(tier => {
              const detail = option && aboutEffort(option, tier, t);
              return { value: tier, label: t[tier], ...(detail && { detail }) };
            })}
            onValue={next => save({ modelId, effortTier: next })}
          />
        </CardRow>
      )}
      {!saving.isBusy && saved?.available === false && (
        <Notice kind="warning" code={saved.unavailableReason}>
          {t.chosenAway}
        </Notice>
      )}
      <Refused refusal={saving.refusal}>{t.notSaved}</Refused>
    </>
  );
}

import { readModelRoutingPreferences } from '../../../core-adapter/account/modelRoutingPreferences.ts';
import type { ModelOption } from '../../../core-adapter/account/modelSelection.ts';
import type { IpcAnswer } from '../../../window-contract/requests/request.ts';
import { modelChoice } from '../../chat/state/stores.ts';
import { CardRow } from '../../design/Card.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Select } from '../../design/Select.tsx';
import { Answered, Refused } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { useChanges } from '../../page/useChanges.ts';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { aboutEffort, aboutModel } from './modelFacts.ts';
import { modelWords } from './modelWords.ts';

/** Core chooses. */
const AUTO = '';

/** `default`: the preference for new chats, as a person chooses it. */
function preference({ payload }: IpcAnswer) {
  const read = readModelRoutingPreferences(payload);
  if (!read) return null;
  const { modelId = AUTO, effortTier = null, available = true, unavailableReason = null } = read.newChatDefault ?? {};
  return { default: { modelId, effortTier }, available, unavailableReason };
}

const ask = (call: { scope: string; method: string; body?: object }) =>
  part(api.modelSelection.preference(call), preference);

/** With which model a new chat begins, and how much it thinks. */
export function NewChats({ options }: { options: readonly ModelOption[] }) {
  const t = useWords(modelWords);
  const asked = useAnswer(() => ask({ scope: 'all', method: 'GET' }));
  const { shown, isBusy, refusal, change } = useChanges(asked, ({ default: wish }) => {
    const call = wish?.modelId ? { method: 'PUT', body: wish } : { method: 'DELETE' };
    return ask({ scope: 'new_chat_default', ...call });
  });
  return (
    <Answered of={asked} lines={2}>
      {first => {
        const { available, unavailableReason, default: chosen } = shown ?? first;
        const { modelId, effortTier } = chosen;
        const save = async (next: typeof chosen) => {
          if (await change({ default: next })) modelChoice.renew();
        };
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
                onValue={next => void save({ modelId: next, effortTier: null })}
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
                  onValue={next => void save({ modelId, effortTier: next })}
                />
              </CardRow>
            )}
            {!isBusy && !available && (
              <Notice kind="warning" code={unavailableReason}>
                {t.chosenAway}
              </Notice>
            )}
            <Refused refusal={refusal}>{t.notSaved}</Refused>
          </>
        );
      }}
    </Answered>
  );
}

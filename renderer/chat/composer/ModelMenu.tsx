import { Menu as Base } from '@base-ui/react/menu';
import { lazy, Suspense, useEffect, useId } from 'react';
import { ChevronDownIcon } from '../../design/icons.tsx';
import { Menu } from '../../design/Menu.tsx';
import { permissionModes } from '../../permissions/permissionMode.ts';
import { useStore } from '../../state/createStore.ts';
import { EFFORT_WORDS } from '../state/effortWords.ts';
import './ModelMenu.css';
import type { Choice, EffortTier, Wishes } from '../state/modelChoice.ts';
import { modelChoice, wishes } from '../state/stores.ts';
import { useSpeech } from '../state/useSpeech.ts';
import { ChoiceRow } from './ChoiceRow.tsx';

const AUTO = '';
const NewChatModes = lazy(async () => ({ default: (await import('./NewChatModes.tsx')).NewChatModes }));
const NewChatModeName = lazy(async () => ({ default: (await import('./NewChatModes.tsx')).NewChatModeName }));

/** Which model answers and how much it thinks. It is there only where Core offers a choice. */
export function ModelMenu({ conversationId }: { conversationId: string | null }) {
  const { t } = useSpeech();
  const options = useStore(modelChoice, held => held.options);
  const auto = useStore(modelChoice, held => held.auto);
  const imageModels = useStore(modelChoice, held => held.imageModels);
  const wish = useStore(wishes, held => held.get(conversationId ?? '')) ?? {};
  const choice = useStore(modelChoice, held => held.chosen.get(conversationId ?? '')) ?? null;
  const mode = useStore(permissionModes.newChat, held => (conversationId === null ? held.mode : null));
  const modeId = useId();
  const hasFailed = useStore(modelChoice, held => held.failed.has(conversationId ?? ''));
  useEffect(() => void modelChoice.open(conversationId), [conversationId]);
  if (options.length === 0) return null;

  const option = options.find(({ modelId }) => modelId === choice?.modelId);
  const choose = (next: Choice | null) => void modelChoice.choose(conversationId, next);
  const chooseModel = (modelId: string) => {
    const tiers = options.find(one => one.modelId === modelId)?.effortTiers ?? [];
    const effortTier = choice?.effortTier && tiers.includes(choice.effortTier) ? choice.effortTier : undefined;
    choose(modelId === AUTO ? null : { modelId, ...(effortTier && { effortTier }) });
  };
  const { effortTiers: tiers = [], defaultEffortTier } = option ?? auto;
  const effort = (option ? choice : wish)?.effortTier ?? defaultEffortTier;
  const setWish = (next: Wishes) => wishes.set(conversationId ?? '', { ...wish, ...next });
  const chooseEffort = (effortTier: EffortTier) =>
    option ? choose({ modelId: option.modelId, effortTier }) : setWish({ effortTier });
  // What Core does by itself needs no word.
  const told = option || effort !== defaultEffortTier ? effort : undefined;
  const label = [option?.displayLabel ?? t.modelAuto, told && t[EFFORT_WORDS[told]]].filter(Boolean).join(' · ');
  const imageModel = imageModels.find(({ modelId }) => modelId === wish.imageModelId);
  return (
    <>
      <Menu
        side="top"
        className="ModelMenu"
        trigger={
          <button
            type="button"
            className="ModelMenu-trigger"
            aria-label={`${t.model}: ${label}`}
            aria-describedby={modeId}
          >
            <span>{label}</span>
            {mode && (
              <Suspense>
                <NewChatModeName id={modeId} mode={mode} />
              </Suspense>
            )}
            <ChevronDownIcon size={14} />
          </button>
        }
      >
        <Base.RadioGroup value={option?.modelId ?? AUTO} onValueChange={chooseModel}>
          <ChoiceRow value={AUTO} label={t.modelAuto} />
          {options.map(({ modelId, displayLabel, availability }) => (
            <ChoiceRow
              key={modelId}
              value={modelId}
              label={displayLabel}
              isAway={availability?.state === 'unavailable' && modelId !== option?.modelId}
            />
          ))}
        </Base.RadioGroup>
        {tiers.length > 1 && (
          <Base.Group>
            <Base.GroupLabel className="ModelMenu-label">{t.effort}</Base.GroupLabel>
            <Base.RadioGroup value={effort} onValueChange={chooseEffort}>
              {tiers.map(tier => (
                <ChoiceRow key={tier} value={tier} label={t[EFFORT_WORDS[tier]]} />
              ))}
            </Base.RadioGroup>
          </Base.Group>
        )}
        {imageModels.length > 0 && (
          <Base.Group>
            <Base.GroupLabel className="ModelMenu-label">{t.picturesBy}</Base.GroupLabel>
            <Base.RadioGroup
              value={imageModel?.modelId ?? AUTO}
              onValueChange={(modelId: string) => setWish({ imageModelId: modelId })}
            >
              <ChoiceRow value={AUTO} label={t.modelAuto} />
              {imageModels.map(({ modelId, displayLabel, availability }) => (
                <ChoiceRow
                  key={modelId}
                  value={modelId}
                  label={displayLabel}
                  isAway={availability?.state === 'unavailable'}
                />
              ))}
            </Base.RadioGroup>
          </Base.Group>
        )}
        {conversationId === null && (
          <Suspense>
            <NewChatModes />
          </Suspense>
        )}
      </Menu>
      {hasFailed && (
        <span className="ModelMenu-problem" role="alert">
          {t.notChosen}
        </span>
      )}
    </>
  );
}

/** What a component knows of the answer that it stands in. */
import { createContext, useCallback, useContext } from 'react';
import type { AssistantRunUiFollowup } from '../../../../core-adapter/ui-components/followup.ts';
import { renderUiFollowupTextV11 } from '../../../../core-adapter/ui-components/specs/calc.ts';
import type { UiActionRef } from '../../../../core-adapter/ui-components/specs/references.ts';
import { UI_FOLLOWUP_ACTION } from '../../../../core-contracts/ui-components/values.ts';
import type { Reader } from '../../../../shared/reading/read.ts';
import { asSeen } from '../../../../shared/shownText.ts';
import { useTypedValue } from '../../../page/typed/useTyped.ts';
import { useStore } from '../../../state/createStore.ts';
import { focusComposer } from '../../composer/focusComposer.ts';
import { chats, outbox } from '../../state/stores.ts';

export interface ComponentContext {
  chat: string;
  runId: string;
  componentId: string;
  /** Its place inside the component; '' for the component itself. */
  inside: string;
  actions: readonly UiActionRef[];
  /** How many sources stand behind it. */
  evidence: number;
}

const Here = createContext<ComponentContext | null>(null);
export const AboutComponent = Here.Provider;

export function useAbout(): ComponentContext {
  const about = useContext(Here);
  if (!about) throw new Error('A component is drawn inside its answer.');
  return about;
}

/** What the person has set here. It stays over scrolling and restarts. */
export function useSetValue<T>(name: string, read: Reader<T>, initial: T): [T, (next: T) => void] {
  const { runId, componentId, inside } = useAbout();
  return useTypedValue(runId, `${componentId}${inside}/${name}`, read, initial);
}

const useIsReady = (chat: string): boolean =>
  useStore(outbox.now, () => chats.get().has(chat) && outbox.stateOf(chat) === 'ready');

/** The person goes on in the message field, as after every other message. */
function say(...message: Parameters<typeof outbox.say>) {
  focusComposer();
  void outbox.say(...message);
}

/** Sends words that the person has seen. */
export function useSendWords() {
  const { chat } = useAbout();
  return { isReady: useIsReady(chat), send: (words: string) => say(chat, asSeen(words)) };
}

export type FollowupValues = AssistantRunUiFollowup['values'];

export const isFollowup = (action: UiActionRef | undefined) => action?.kind === UI_FOLLOWUP_ACTION;

/** Sends the message of an action; null while an answer is being written, or when the action sends none. */
export function useFollowup(actionIndex: number | undefined) {
  const { chat, runId, componentId, actions } = useAbout();
  const isReady = useIsReady(chat);
  const action = actionIndex === undefined ? undefined : actions[actionIndex];
  const send = useCallback(
    (values: FollowupValues, formats?: ReadonlyMap<string, string | undefined>) => {
      if (!action || !('template' in action)) return;
      const text = asSeen(renderUiFollowupTextV11(action.template, values, formats) ?? '');
      const uiFollowup = { sourceRunId: runId, componentId, actionIndex: actionIndex!, values };
      if (text) say(chat, text, { uiFollowup });
    },
    [action, actionIndex, chat, runId, componentId],
  );
  return { action: isFollowup(action) ? action : undefined, isReady, send };
}

/**
 * What came of steps that have acted. Core gives a step out again when no receipt has reached it, also to an application
 * that was started anew meanwhile: it is only told again then, and never done twice.
 */
import { BoundedMap } from '../../../shared/boundedMap.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import type { KeyValueStore } from '../../shared/stores/keyValueStore.ts';
import type { Secrets } from '../../shared/stores/secrets.ts';
import { recordOf } from '../companion/answers.ts';

export type StepOutcome = { told: JsonRecord } | { code: string };

const BEGUN_STEPS_KEY = 'desktopControl.begunSteps.v1';
/** Begun, and nobody knows how far it got. */
const UNCONFIRMED: StepOutcome = { code: 'desktop_input_unconfirmed' };
const KEPT_STEPS = 64;

export interface BegunStepsOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  /** The evidence of a step may hold what the person sees: it is never stored in the clear. */
  secrets: Pick<Secrets, 'encryptSecretForStore' | 'decryptSecretFromStore'>;
}

export type BegunSteps = ReturnType<typeof createBegunSteps>;

/** Without a store it lasts as long as the process. */
export function createBegunSteps(kept?: BegunStepsOptions) {
  const outcomes = new BoundedMap<string, StepOutcome>(KEPT_STEPS);
  /** Of which Core has not confirmed a receipt: sealed outcomes, empty for a step that has only begun. */
  const open = new BoundedMap<string, string>(KEPT_STEPS);
  for (const [taskId, sealed] of Object.entries(recordOf(kept?.store.get(BEGUN_STEPS_KEY)))) {
    if (typeof sealed !== 'string') continue;
    open.set(taskId, sealed);
    outcomes.set(taskId, outcomeOf(sealed && kept?.secrets.decryptSecretFromStore(BEGUN_STEPS_KEY, sealed)));
  }
  const save = () => kept?.store.set(BEGUN_STEPS_KEY, Object.fromEntries(open));

  return {
    of: (taskId: string): StepOutcome | undefined => outcomes.get(taskId),
    /** Right before its first effect. */
    begin(taskId: string): void {
      outcomes.set(taskId, UNCONFIRMED);
      open.set(taskId, '');
      save();
    },
    end(taskId: string, outcome: StepOutcome): void {
      outcomes.set(taskId, outcome);
      open.set(taskId, kept?.secrets.encryptSecretForStore(JSON.stringify(outcome)) ?? '');
      save();
    },
    /** Core knows what came of it. */
    confirmed(taskId: string): void {
      if (open.delete(taskId)) save();
    },
  };
}

function outcomeOf(text: string | undefined): StepOutcome {
  const outcome = parsedJson(text ?? '');
  if (!isRecord(outcome)) return UNCONFIRMED;
  const [told, code] = [own(outcome, 'told'), own(outcome, 'code')];
  if (isRecord(told)) return { told };
  return typeof code === 'string' ? { code } : UNCONFIRMED;
}

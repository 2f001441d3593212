/** What of the assistant's lies on this computer, and what is on its way there. */
import type { NativeArtifactCommand, SavedResult } from '../../window-contract/requests/artifactNative.ts';
import { api, ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { session } from '../state/stores.ts';
import type { PutIntoProject } from './intoProject.ts';

/** What happens to one version: its newest action, from the press of the button on. */
export interface OnItsWay {
  /** Null while Core is asked for a plan. */
  command: NativeArtifactCommand | null;
  refusal: Refusal | null;
  /** Where it lies in its project by now. */
  inProject?: PutIntoProject;
}
interface Shelf {
  /** The newest first; null until it was read. */
  results: readonly SavedResult[] | null;
  onTheirWay: Readonly<Record<string, OnItsWay>>;
}

export const shelf = createStore<Shelf>({ results: null, onTheirWay: {} });

/** Null takes it away. */
export function setWay(artifactVersionId: string, way: OnItsWay | null) {
  shelf.set(held => {
    const { [artifactVersionId]: _, ...others } = held.onTheirWay;
    return { ...held, onTheirWay: way ? { ...others, [artifactVersionId]: way } : others };
  });
}

const ENDED: ReadonlySet<string> = new Set(['succeeded', 'failed', 'cancelled', 'expired']);

let turn = 0;
export async function readResults(): Promise<void> {
  const mine = ++turn;
  const answer = await ask(api.artifactNative.savedResults());
  if (mine === turn && !isRefusal(answer)) shelf.set(held => ({ ...held, results: answer.value }));
}

api.artifactNative.onUpdate(command => {
  const { artifactVersionId, commandId, saved } = command;
  const held = shelf.get().onTheirWay[artifactVersionId];
  // An older action of the same version may still report.
  const isOver = !held?.command || ENDED.has(held.command.phase);
  if (isOver || held.command?.commandId === commandId) setWay(artifactVersionId, { command, refusal: null });
  if (!saved) return;
  const { results } = shelf.get();
  // The reading that is under way may not have this one, and nobody has the others yet.
  if (!results) return void readResults();
  turn++;
  shelf.set(now => ({
    ...now,
    results: [saved, ...results.filter(one => one.id !== saved.id && one.displayPath !== saved.displayPath)],
  }));
});
session.onSignedIn(() => void readResults());

/**
 * A committed version never changes, yet Core may answer two readings of it differently. What is held stays, and the
 * disagreement is kept as a fact of its own: by the names of fields, never with a value.
 */
import { canonicalJson } from '../../shared/canonicalJson.ts';
import { isRecord, own } from '../../shared/reading/read.ts';

export interface AssistantArtifactFactConflict {
  readonly artifactId: string;
  readonly artifactVersionId: string;
  readonly runId: string | null;
  /** `preview`: what Core says of the preview differs only in what does not tell one preview from another. */
  readonly kind: 'committed' | 'preview';
  readonly fields: readonly string[];
}

const MAX_CONFLICT_FIELDS = 16;
const MAX_CONFLICT_DEPTH = 4;

export const sameFact = (left: unknown, right: unknown): boolean =>
  left === right || (left !== undefined && right !== undefined && canonicalJson(left) === canonicalJson(right));

/** A name that is no plain word may itself be content, such as the path of a file. */
const isName = (name: string) => /^\w{1,64}$/.test(name);

/** Adds to `into` where two values differ: the paths of the differing members, from `root` on. */
export function differingFields(held: unknown, incoming: unknown, root: string, into: string[] = []): string[] {
  const walk = (left: unknown, right: unknown, path: string, depth: number) => {
    if (into.length >= MAX_CONFLICT_FIELDS || sameFact(left, right)) return;
    if (isRecord(left) && isRecord(right) && depth < MAX_CONFLICT_DEPTH) {
      const names = [...new Set([...Object.keys(left), ...Object.keys(right)])]
        .filter(name => !sameFact(own(left, name), own(right, name)))
        .sort();
      if (names.length > 0 && names.every(isName)) {
        for (const name of names) walk(own(left, name), own(right, name), `${path}.${name}`, depth + 1);
        return;
      }
    }
    if (!into.includes(path)) into.push(path);
  };
  walk(held, incoming, root, 1);
  return into;
}

type Conflicts = readonly AssistantArtifactFactConflict[];

const conflictKey = ({ artifactVersionId, kind }: AssistantArtifactFactConflict) => `${artifactVersionId}\u0000${kind}`;

/** Each version has one conflict of a kind, which later disagreements only widen. The very same list when none does. */
export function withFactConflicts(current: Conflicts | undefined, conflicts: Conflicts): Conflicts | undefined {
  const next = [...(current ?? [])];
  let isChanged = false;
  for (const conflict of conflicts) {
    const at = next.findIndex(held => conflictKey(held) === conflictKey(conflict));
    const held = next[at];
    if (held) {
      const fields = [...new Set([...held.fields, ...conflict.fields])].slice(0, MAX_CONFLICT_FIELDS);
      if (fields.length <= held.fields.length) continue;
      next[at] = { ...held, fields };
    } else {
      next.push(conflict);
    }
    isChanged = true;
  }
  return isChanged ? next : current;
}

interface State {
  readonly factConflicts?: Conflicts;
}

/** The conflicts that were recorded or widened between two states. */
export function newAssistantArtifactFactConflicts(before: State, after: State): AssistantArtifactFactConflict[] {
  if (before.factConflicts === after.factConflicts) return [];
  const held = new Map(before.factConflicts?.map(one => [conflictKey(one), one.fields.length]));
  return (after.factConflicts ?? []).filter(one => held.get(conflictKey(one)) !== one.fields.length);
}

/** One line for the log, with ids and names of fields only. */
export function describeAssistantArtifactFactConflict(
  conversationId: string,
  { kind, runId, artifactId, artifactVersionId, fields }: AssistantArtifactFactConflict,
): string {
  const effect =
    kind === 'committed' ? 'card shows these fields as pending confirmation' : 'held preview projection kept';
  const place = `conversation=${conversationId} run=${runId ?? '-'} artifact=${artifactId} version=${artifactVersionId}`;
  return `Assistant artifact facts disagree across Core reads (${kind}); ${effect}: ${place} fields=${fields.join()}`;
}

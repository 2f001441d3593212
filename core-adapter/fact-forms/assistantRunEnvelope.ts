import { type DurableEnvelope, ENVELOPE_KEYS } from '../../core-contracts/assistant-run/envelope.ts';
import { isRecord } from '../../shared/reading/read.ts';
import { reportDroppedKeys } from './assistantRunDiagnostics.ts';
import { readEnvelope } from './observation.ts';

/** The event when it is one of this type with a valid envelope of exactly the eight keys, else null. */
export const assistantRunDurableEnvelopeOf = <Type extends string>(
  input: unknown,
  type: Type,
): DurableEnvelope<Type> | null => readEnvelope(input, type, { keys: 'exact' });

const known: ReadonlySet<string> = new Set(ENVELOPE_KEYS);

/** A whole envelope without the keys that a newer Core added to it; anything else as it came. */
export function withoutUnknownEnvelopeKeys<Event>(event: Event): Event {
  if (!isRecord(event)) return event;
  const keys = Object.keys(event);
  if (keys.length <= ENVELOPE_KEYS.length || !ENVELOPE_KEYS.every(key => Object.hasOwn(event, key))) return event;
  reportDroppedKeys(
    event,
    keys.filter(key => !known.has(key)),
  );
  return Object.fromEntries(ENVELOPE_KEYS.map(key => [key, event[key]])) as Event;
}

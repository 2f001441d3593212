/**
 * What an agent does, whom it works for and how it looks, as a page shows it.
 * Values are assumed where nothing else is said.
 */
import { from, ifReads, isRecord, or, orNull, type Read, readable, record, rows } from '../../shared/reading/read.ts';
import { bool, displayText, int, like, object, oneOf, text } from '../../shared/reading/values.ts';
import { type AssistantRunIntent, normalizeAssistantRunIntent } from '../run-stream/runCreateFields.ts';
import { VESK_CONTACT_ID, VESK_STYLES } from './agentArea.ts';
import { SOURCE_MODES } from './agentSpaces.ts';

const moment = ifReads(from(['updatedAt', 'createdAt', 'at'], text(40))); // agreed
const revision = ifReads(int(0)); // agreed

const appearance = record({ style: oneOf(VESK_STYLES) }); // agreed
export const readAppearance = (answer: Record<string, unknown>) =>
  appearance(answer['appearance']) ?? appearance(answer);

const contact = record({
  id: from(['contactId', 'id'], like(VESK_CONTACT_ID)),
  words: from(['text', 'message', 'summary', 'title'], text()),
  revision,
  /** Whether the person has said something to it. */
  isAnswered: or(from(['answered', 'replied'], bool), false),
  at: moment,
});
export type AgentContact = Read<typeof contact>;
export const readContacts = record({ contacts: from(['contacts', 'items'], rows(contact, { by: one => one.id })) });

const delegation = record({
  id: from(['delegationId', 'id'], text(512)),
  title: from(['title', 'goal', 'summary'], text()),
  status: or(text(64), ''),
  conversationId: ifReads(text(512)),
  at: moment,
});
export type Delegation = Read<typeof delegation>;
export const readDelegations = record({
  delegations: from(['delegations', 'items'], rows(delegation, { by: one => one.id })),
});
export const readTimeline = record({
  steps: from(
    ['timeline', 'events', 'steps'],
    readable(record({ words: from(['text', 'title', 'summary'], text()), at: moment })),
  ),
});

/** Kept as it came: the whole set is sent back with each change. */
export const readTemplates = record({
  revision: or(int(0), 0),
  templates: readable(object),
});
const template = record({
  id: from(['id', 'templateId'], text(200)),
  title: from(['title', 'name', 'label'], displayText(200)),
  prompt: from(['prompt', 'text', 'template'], text(undefined, 0)),
  /** Those of the system are not among the person's own. */
  isOwn: from('origin', or(oneOf(['user', 'override', 'system']), 'user' as const)),
});
export type AgentTemplate = Omit<Read<typeof template>, 'isOwn'> & {
  isOwn: boolean;
  /** What goes with a message that is written by it. */
  intent: AssistantRunIntent | null;
};
export function readTemplate(value: unknown): AgentTemplate | undefined {
  const read = template(value);
  if (!read || !isRecord(value)) return undefined;
  const { action, version } = value;
  // A routine needs its schedule, which no template has.
  const intent = action === 'routine' ? null : normalizeAssistantRunIntent({ templateId: read.id, version, action });
  return { ...read, isOwn: read.isOwn !== 'system', intent };
}

/** One of the person's own, which asks for whatever its words say. */
export const newTemplate = () => ({
  id: `vit_${crypto.randomUUID().replaceAll('-', '').slice(0, 24)}`,
  version: 1,
  action: 'ask_vesk',
}); // agreed, but for the action

const watched = record({
  id: from(['id', 'sourceId'], text(512)),
  revision: or(int(0), 0),
  repository: text(200),
  label: ifReads(displayText(200)),
  /** Null for one that is new to this build: it is not off. */
  mode: orNull(oneOf(SOURCE_MODES)),
});
export type WatchedSource = Read<typeof watched>;
export const readWatchedSources = record({
  intakePaused: or(bool, false),
  sources: rows(watched, { by: one => one.id }),
});
export const readSourceDecisions = record({
  decisions: from(
    ['decisions', 'items'],
    readable(
      record({
        words: from(['title', 'summary', 'text'], text()),
        outcome: ifReads(from(['outcome', 'decision', 'state'], text(64))),
        why: ifReads(text()),
        at: moment,
      }),
    ),
  ),
});

export const readAgentRoutines = record({
  routines: from(
    ['routines', 'items'],
    rows(record({ id: text(512), name: from(['name', 'title'], text()), nextRunAt: ifReads(text(40)) }), {
      by: one => one.id,
    }),
  ),
});
export const readRoutineResults = record({
  results: from(
    ['results', 'runs', 'items'],
    rows(
      record({
        status: or(text(64), ''),
        words: ifReads(from(['summary', 'text', 'title'], text())),
        at: moment,
        conversationId: ifReads(text(512)),
      }),
    ),
  ),
});

/** Whether the agent may write to the person by itself. */
const preferences = record({ enabled: bool });
export const readContactPreferences = (answer: Record<string, unknown>) =>
  preferences(answer['preferences']) ?? preferences(answer);

export const readRewritten = record({ text: from(['text', 'draft', 'rewritten'], text()) });

const watches = or(
  readable(record({ id: from(['watchId', 'id'], text(512)), conversationId: text(512) }), { by: one => one.id }),
  [],
); // agreed
/** Of all that an agent's home holds, what nothing else tells. */
export const readHome = record({ watches: from(['watches'], watches) });

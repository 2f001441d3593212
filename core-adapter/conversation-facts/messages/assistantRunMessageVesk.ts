/** What the user's named agents did for a message, and what the user referred to in one. */
import {
  ASSISTANT_MESSAGE_VESK_LIST_LIMIT,
  ASSISTANT_VESK_NAME_MAX,
  NAMED_AGENT_ID,
} from '../../../core-contracts/conversation-facts/messages.ts';
import {
  exact,
  isRecord,
  type JsonRecord,
  list,
  type Read,
  type Reader,
  record,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { bool, code, is, like, text } from '../../../shared/reading/values.ts';
import { CONTROL, orNone, tolerant } from '../../fact-forms/forms.ts';
import { withMessageFacts, withoutMessageKeys } from '../../fact-forms/messageExtras.ts';

export { ASSISTANT_MESSAGE_VESK_LIST_LIMIT };

const identifier = code(512);

/** JSON that is neither deep nor wide: these facts are carried to the window unread. */
function isPlainJson(value: unknown, depth = 0): boolean {
  if (typeof value === 'number') return Number.isFinite(value);
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  if (typeof value !== 'object' || depth >= 3) return false;
  const members = Array.isArray(value) ? value : Object.values(value);
  return members.length <= (Array.isArray(value) ? 64 : 32) && members.every(one => isPlainJson(one, depth + 1));
}

type Fact = Readonly<JsonRecord>;
const fact =
  (idKeys: readonly string[]): Reader<Fact> =>
  value =>
    isRecord(value) && isPlainJson(value) && idKeys.every(key => identifier(value[key]) !== undefined)
      ? Object.freeze({ ...value })
      : undefined;

const facts = (idKeys: readonly string[]) => list(fact(idKeys), ASSISTANT_MESSAGE_VESK_LIST_LIMIT);

export const readAssistantMessageVeskRecord = (value: unknown, idKeys: readonly string[] = []): Fact | null =>
  fact(idKeys)(value) ?? null;
/** One bad entry refuses the whole list. */
export const readAssistantMessageVeskList = (value: unknown, idKeys: readonly string[] = []): readonly Fact[] | null =>
  facts(idKeys)(value) ?? null;

/** Measured as sent, kept without white space at its ends. */
const filled = (max: number, without = /[^\s\S]/): Reader<string> =>
  to(text(max), value => (without.test(value) ? undefined : value.trim() || undefined));

const labelText = filled(64, /[\r\n]/);
const label = to(record({ zh: labelText, en: labelText }), Object.freeze);
export const readSurfaceSelectionLabel = tolerant(label);

const editedBy = exact({
  kind: is('vesk'),
  veskId: orNone(like(NAMED_AGENT_ID)),
  veskName: orNone(filled(ASSISTANT_VESK_NAME_MAX, CONTROL)),
  veskDeleted: bool,
});
export type AssistantArtifactCardEditedBy = Read<typeof editedBy>;
export const readArtifactCardEditedBy = tolerant(editedBy);

const cardOrigin = to(exact({ conversationId: identifier, conversationTitle: orNone(filled(200)) }), Object.freeze);
export const readArtifactCardOrigin = tolerant(cardOrigin);

const references = where(list(fact([]), 8, 1), entries =>
  entries.every(({ kind }) => typeof kind === 'string' && /^[a-z][a-z_]{0,31}$/.test(kind)),
);

/** The keys in the order in which a message gets them back. */
const KEYS: readonly { key: string; role: 'assistant' | 'user'; read: Reader<object> }[] = [
  { key: 'delegations', role: 'assistant', read: facts(['delegationId', 'conversationId']) },
  { key: 'artifactResults', role: 'assistant', read: facts(['artifactId', 'artifactVersionId', 'conversationId']) },
  { key: 'veskBrief', role: 'assistant', read: fact(['briefId', 'targetConversationId']) },
  { key: 'veskDispatchReport', role: 'assistant', read: fact(['delegationId', 'conversationId']) },
  { key: 'references', role: 'user', read: references },
  { key: 'surfaceSelectionLabel', role: 'user', read: label },
  { key: 'artifactCardEditedBy', role: 'assistant', read: editedBy },
  { key: 'artifactCardOrigin', role: 'assistant', read: cardOrigin },
];
const KEY_NAMES = KEYS.map(({ key }) => key);

export interface WithheldVeskFacts<Body> {
  body: Body;
  factsByMessageId: ReadonlyMap<string, Fact>;
  dropped: number;
}

export function withholdConversationMessageVeskFacts<Body>(body: Body): WithheldVeskFacts<Body> {
  const factsByMessageId = new Map<string, Fact>();
  let dropped = 0;
  const rest = withoutMessageKeys(body, KEY_NAMES, (message, messageId) => {
    const held: JsonRecord = {};
    for (const { key, role, read } of KEYS) {
      if (!Object.hasOwn(message, key)) continue;
      const got = message.role === role ? read(message[key]) : undefined;
      if (!got || messageId === null) dropped++;
      // An empty list says nothing.
      else if (!Array.isArray(got) || got.length > 0) held[key] = got;
    }
    if (messageId !== null && Object.keys(held).length > 0) factsByMessageId.set(messageId, held);
  });
  return { body: rest, factsByMessageId, dropped };
}

export const restoreConversationMessageVeskFacts = <Message extends { messageId: string }>(
  messages: readonly Message[],
  { factsByMessageId }: Pick<WithheldVeskFacts<unknown>, 'factsByMessageId'>,
): Message[] => withMessageFacts(messages, messageId => factsByMessageId.get(messageId));

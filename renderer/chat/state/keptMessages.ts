/** The form in which the main process keeps messages: it outlives this page, and a crash. */
import type { Cancel, Clock } from '../../../shared/clock.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import type { Draft } from '../../../window-contract/requests/chat.ts';
import { bagNamed } from '../../page/bags.ts';
import { ask } from '../../state/bridge.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { isConversation } from './places.ts';
import { back, isIn, joined, type Message, type Messages } from './unsent.ts';

export type DraftFile = NonNullable<Draft['files']>[number];

/** What belongs to messages and is kept elsewhere in this page. */
export interface Beside {
  isFilled(bag: string): boolean;
  filesIn(bags: readonly string[]): readonly DraftFile[];
  /** What the person has chosen there and Core does not know yet. */
  modeOf?(place: string): string | null;
  /** What is written there now may be a password, which is never kept. `before`: it was so when it was last looked at. */
  isWithheld?: ((place: string, before: boolean) => boolean) | undefined;
}

/** What waits is in the field again when the page is loaded anew, and doesn't go out by itself. */
export function draftOf({ list, key }: Messages, place: string, { isFilled, filesIn, modeOf }: Beside): Draft {
  const waiting = list.filter(isIn(place, 'waits'));
  const own = [...waiting, ...list.filter(isIn(place, 'written'))];
  const leaving = list.filter(isIn(place, 'leaves', 'added'));
  const files = filesIn([...own, ...leaving].flatMap(({ bags }) => bags));
  const permissionMode = modeOf?.(place);
  return {
    sessionId: place,
    text: own.length === 1 ? own[0]!.text : joined(own.map(({ text }) => text)),
    bags: own.flatMap(({ bags }) => bags).filter(isFilled),
    onTheWay: leaving.map(({ id, text, bags }) => ({ id, text, bags: bags.filter(isFilled) })),
    ...(waiting.length > 0 && { sent: waiting.map(({ id }) => id) }),
    ...(files.length > 0 && { files: [...files] }),
    ...(place === NEW_CHAT && key !== null && { key }),
    ...(permissionMode && { permissionMode }),
  };
}

/** What was left stands before what has been written since. Of what was on its way, the chat tells what became of it. */
export function withKept(now: Messages, drafts: readonly Draft[], makeId: () => string): Messages {
  const left = drafts.flatMap(({ sessionId, text, bags = [], onTheWay }): Message[] => {
    const place = isConversation(sessionId) ? sessionId : NEW_CHAT;
    // An earlier version counted the first message of a chat that was still to be made as on its way.
    const phase = place === NEW_CHAT ? 'written' : 'leaves';
    const sent = onTheWay.map(one => ({ ...one, place, phase, bags: one.bags ?? [bagNamed(one.id)] }) as const);
    const isFilled = text !== '' || bags.length > 0;
    return [...sent, ...(isFilled ? [{ id: makeId(), place, phase: 'written', text, bags } as const] : [])];
  });
  let list: readonly Message[] = [...left, ...now.list];
  for (const place of new Set(left.map(one => one.place))) {
    list = back(list, left.filter(isIn(place, 'written')), place);
  }
  return { ...now, list, key: now.key ?? drafts.find(({ key }) => key)?.key ?? null };
}

const KEPT_AFTER_MS = 100;
const WITHHELD_MS = 1_000;

export interface KeepingOptions {
  api: Pick<WindowApi, 'chat'>;
  messages(): Messages;
  beside: Beside;
  clock: Clock;
}

/** Has the main process keep each place a moment after something changed there. */
export function createKeeping({ api, messages, beside, clock }: KeepingOptions) {
  let account: string | null = null;
  const changed = new Set<string>();
  /** What is known of the files of each message, as text. */
  let files: ReadonlyMap<string, string> = new Map();
  let cancel: Cancel | null = null;
  let withheld: ReadonlySet<string> = new Set();

  /** At once what would be kept soon. */
  function flush() {
    cancel?.();
    cancel = null;
    withheld = new Set([...changed].filter(place => beside.isWithheld?.(place, withheld.has(place))));
    for (const place of withheld) changed.delete(place);
    if (account !== null) {
      for (const place of changed) void ask(api.chat.keepDraft(account, draftOf(messages(), place, beside)));
    }
    changed.clear();
    if (withheld.size === 0) return;
    for (const place of withheld) changed.add(place);
    cancel = clock.after(WITHHELD_MS, flush);
  }
  function soon(...places: readonly string[]) {
    for (const place of places) changed.add(place);
    if (changed.size > 0) cancel ??= clock.after(KEPT_AFTER_MS, flush);
  }

  return {
    flush,
    soon,
    /** Soon each place in which these differ. */
    noteChange(before: Messages, now: Messages): void {
      const [held, has] = [new Set(before.list), new Set(now.list)];
      soon(...[...held.symmetricDifference(has)].map(({ place }) => place));
      if (before.key !== now.key) soon(NEW_CHAT);
    },
    /** Soon each place in whose bags there are other files than before. */
    noteFiles(): void {
      const before = files;
      const { list } = messages();
      const now = list.map(one => [one, JSON.stringify(beside.filesIn(one.bags))] as const);
      files = new Map(now.map(([{ id }, known]) => [id, known]));
      soon(...now.flatMap(([{ id, place }, known]) => ((before.get(id) ?? '[]') === known ? [] : place)));
    },
    /** Until somebody is here, nothing is kept. */
    enterAs(owner: string): void {
      account = owner;
    },
  };
}

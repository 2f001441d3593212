/**
 * The messages that the service does not have yet, one record for each, from its first key on. Where a message stands is
 * decided here alone, by the events below; what has to happen next follows from `due`.
 */
import type { MessageOptions } from '../../../window-contract/requests/chat.ts';
import { bagNamed } from '../../page/bags.ts';
import { NEW_CHAT } from '../../state/keptByConversation.ts';
import { asideOf, isConversation } from './places.ts';

export interface Message {
  /** The service takes a message with the same id once. */
  readonly id: string;
  /** Its chat, or where a new one stands until that is made. */
  readonly place: string;
  /**
   * `written`: in the field, one for each place. `waits`: for its turn. `leaves`: a request is out, or what became of it isn't
   * known. `added`: an answer that is being worked on has taken it in.
   */
  readonly phase: 'written' | 'waits' | 'leaves' | 'added';
  readonly text: string;
  /** What goes along lies in them. */
  readonly bags: readonly string[];
  /** As they were at Enter: gives what the message goes out with, once the service knows of them. */
  readonly choices?: Choices | undefined;
  /** Set where something for it was still to come at Enter. What can't go along beside these, the person has not seen yet. */
  readonly missed?: readonly unknown[] | undefined;
  /** All that it held at Enter. Refused and sent again just so, it is the same message. */
  readonly held?: string | undefined;
  /** It says more than its words: no answer that is being worked on can take it in. */
  readonly isOwn?: boolean | undefined;
  /** The run that takes it in: it has, is being asked, or did not want it. */
  readonly run?: string | undefined;
  /** The run whose question it answers. */
  readonly answers?: string | undefined;
  /** This page gets the answer. */
  readonly isAwaited?: boolean;
  /** The main process is sending it, and gives this page the same answer when it asks. */
  readonly isUnderWay?: boolean;
  /** The person has stopped it on its way: the service is to hear of that, or has. */
  readonly stop?: 'wanted' | 'heard' | undefined;
}

export type Choices = (conversationId: string) => Promise<MessageOptions>;

export interface Messages {
  /** In the order of sending. */
  readonly list: readonly Message[];
  /** The run that was stopped last in each chat. */
  readonly stopped: ReadonlyMap<string, { run: string; isHeard: boolean }>;
  /**
   * Chats that look free and are not: a message has arrived there, and the window hears of its run (named here, where that
   * is known) in a moment; or they are being taken back.
   */
  readonly settling: ReadonlyMap<string, string | null>;
  /** Under which the new chat is made: the same as long as nobody knows whether it was. */
  readonly key: string | null;
}
export const NOTHING: Messages = { list: [], stopped: new Map(), settling: new Map(), key: null };

interface Sent {
  place: string;
  id: string;
  choices?: Choices | undefined;
  held?: string;
  /** The run that asks in this chat. */
  answers?: string | undefined;
  /** For a chat that has to be made. */
  key: string;
}

export type MessageEvent =
  /** The first key or file makes the record. `isBare`: nothing lies in its bags. */
  | { is: 'write'; place: string; id: string; text?: string; isBare?: boolean }
  | ({ is: 'enter'; missed?: Message['missed'] } & Sent)
  /** The words of a button: what stands in the field stays there. */
  | ({ is: 'say'; text: string; isOwn?: boolean } & Sent)
  /** Means all that was sent by now, and the run that goes on. */
  | { is: 'stop'; place: string; run: string | null }
  /** The person begins another one, before the new chat has been made. */
  | { is: 'newChat' }
  | { is: 'made'; key: string; chat: string }
  /** `isUnclear`: it may have been made all the same. */
  | { is: 'notMade'; key: string; isUnclear: boolean }
  /** `run`: it is to take the message in. */
  | { is: 'leaves'; id: string; run?: string }
  | { is: 'arrived'; id: string; run?: string | undefined }
  /** The chat is being taken back. */
  | { is: 'settles'; place: string }
  /** The window knows by now what goes on there. */
  | { is: 'settled'; place: string }
  /** `needsNewId`: sent again under this one, the service would take it for what it has. */
  | { is: 'refused'; id: string; needsNewId: boolean }
  /** Words that belong to a message which is still here. */
  | { is: 'lacked'; id: string; words: string }
  | { is: 'taken'; id: string }
  | { is: 'notTaken'; id: string }
  /** Nobody could say whether it was taken: the chat tells. */
  | { is: 'unheard'; id: string }
  /** The run asks something, or nothing any more. */
  | { is: 'asks'; place: string; run: string | null }
  /** What the run took in is part of its answer, but for `late`: that is for the run that works by now, if there is one. */
  | { is: 'ended'; run: string; late: readonly string[]; next: string | null }
  /**
   * The chat was read: which messages it has, and which a run is about to take in. `ids`: those of which nobody knew what
   * became of them when it was asked for. What is still being sent there has been `shown` before.
   */
  | {
      is: 'found';
      place: string;
      ids: readonly string[];
      has(id: string): boolean;
      run: string | null;
      late: readonly string[];
    }
  /** A message that the main process sends by itself. */
  | { is: 'shown'; place: string; id: string; text: string }
  /** The chat is gone, and the person goes on in a new one. */
  | { is: 'moved'; from: string }
  /** The person has deleted the chat. */
  | { is: 'deleted'; place: string }
  /** What came of a Stop. If the service has not heard it, the person can press again. */
  | { is: 'cancelled'; place: string; run: string | null; ids: readonly string[]; isHeard: boolean };

/** What comes back stands before what was written since. */
export const joined = (texts: readonly string[]): string => texts.filter(one => one.trim() !== '').join('\n\n');

export const isIn =
  (place: string, ...phases: Message['phase'][]) =>
  (one: Message): boolean =>
    one.place === place && phases.includes(one.phase);
/** Nobody here knows what became of it: the chat tells. */
export const isUnclearIn =
  (place: string) =>
  (one: Message): boolean =>
    isIn(place, 'leaves')(one) && !one.isAwaited && !one.isUnderWay;
export const fieldOf = ({ list }: Messages, place: string): Message | undefined => list.find(isIn(place, 'written'));

/** They stand in the field again, in their order, as one message with what is there. */
export function back(list: readonly Message[], which: readonly Message[], place = which[0]?.place): readonly Message[] {
  const [first] = which;
  if (!first || place === undefined) return list;
  const parts = [...which, ...list.filter(one => isIn(place, 'written')(one) && !which.includes(one))];
  const text = parts.length > 1 ? joined(parts.map(one => one.text)) : first.text;
  const written: Message = { id: first.id, place, phase: 'written', text, bags: parts.flatMap(({ bags }) => bags) };
  return [...list.filter(one => !parts.includes(one)), written];
}

/** What was sent stands before what is being written. */
const unsentIn = (list: readonly Message[], place: string) => [
  ...list.filter(isIn(place, 'waits')),
  ...list.filter(isIn(place, 'written')),
];

/** All that stands in one place goes on in another. */
function move(list: readonly Message[], from: string, to: string): readonly Message[] {
  const there = list.find(isIn(to, 'written'));
  const moved = list.map(one => (one.place === from ? { ...one, place: to } : one));
  const written = moved.filter(isIn(to, 'written'));
  return there && written.length > 1
    ? back(
        moved,
        written.filter(one => one !== there),
      )
    : moved;
}

function changed(list: readonly Message[], id: string, phase: Message['phase'], step: (one: Message) => Message) {
  return list.some(one => one.id === id && one.phase === phase)
    ? list.map(one => (one.id === id && one.phase === phase ? step(one) : one))
    : list;
}

/** An event that names a message that is no more changes nothing: late answers need no more than that. */
export function after(state: Messages, event: MessageEvent): Messages {
  const { list, stopped, settling, key } = state;
  const to = (next: readonly Message[], more: Partial<Messages> = {}): Messages =>
    next === list && Object.keys(more).length === 0 ? state : { ...state, list: next, ...more };
  const stop = (place: string, run: string) => new Map(stopped).set(place, { run, isHeard: false });

  switch (event.is) {
    case 'write': {
      const { place, id, text, isBare } = event;
      const field = fieldOf(state, place);
      if (text === '' && isBare) return field ? to(list.filter(one => one !== field)) : state;
      // What came back may have none.
      const isAdded = text === undefined && field?.bags.length === 0;
      if (field && (isAdded || (text !== undefined && text !== field.text))) {
        const bags = isAdded ? [bagNamed(id)] : field.bags;
        return to(list.map(one => (one === field ? { ...field, text: text ?? field.text, bags } : one)));
      }
      if (field) return state;
      return to([...list, { id, place, phase: 'written', text: text ?? '', bags: [bagNamed(id)] }]);
    }
    case 'enter': {
      const field = fieldOf(state, event.place);
      if (!field) return state;
      const { place, choices, held, answers, missed } = event;
      const id = held !== undefined && held === field.held ? field.id : event.id;
      const { text, bags } = field;
      const sent: Message = { id, place, phase: 'waits', text, bags, choices, held, answers, missed };
      return to([...list.filter(one => one !== field), sent], { key: place === NEW_CHAT ? (key ?? event.key) : key });
    }
    case 'say': {
      const { place, id, text, choices, held, answers, isOwn } = event;
      const sent: Message = { id, place, phase: 'waits', text, bags: [], choices, held, answers, isOwn };
      return to([...list, sent], { key: place === NEW_CHAT ? (key ?? event.key) : key });
    }
    case 'stop': {
      const { place, run } = event;
      const marked = list.map(one =>
        isIn(place, 'leaves')(one) && !one.stop ? { ...one, stop: 'wanted' as const } : one,
      );
      const next = back(marked, marked.filter(isIn(place, 'waits')));
      const meant = run ?? settling.get(place) ?? null;
      return to(next, { stopped: meant === null ? stopped : stop(place, meant) });
    }
    case 'newChat':
      if (key === null || !list.some(isIn(NEW_CHAT, 'waits'))) return state;
      return to(move(list, NEW_CHAT, asideOf(key)), { key: null });
    case 'made': {
      const isHere = event.key === key;
      return to(move(list, isHere ? NEW_CHAT : asideOf(event.key), event.chat), isHere ? { key: null } : {});
    }
    case 'notMade': {
      const place = event.key === key ? NEW_CHAT : asideOf(event.key);
      const next = back(list, unsentIn(list, place), NEW_CHAT);
      if (event.isUnclear && next !== list) return to(next, { key: key ?? event.key });
      return to(next, event.key === key && !event.isUnclear ? { key: null } : {});
    }
    case 'leaves': {
      const { id, run } = event;
      const step = (one: Message): Message => ({ ...one, phase: 'leaves', isAwaited: true, isUnderWay: false, run });
      return to(changed(changed(list, id, 'waits', step), id, 'leaves', one => (one.isAwaited ? one : step(one))));
    }
    case 'arrived': {
      const gone = list.find(one => one.id === event.id && one.phase === 'leaves');
      if (!gone) return state;
      return to(
        list.filter(one => one !== gone),
        {
          settling: new Map(settling).set(gone.place, event.run ?? null),
          ...(gone.stop && event.run && { stopped: stop(gone.place, event.run) }),
        },
      );
    }
    case 'settles':
      return to(list, { settling: new Map(settling).set(event.place, null) });
    case 'settled': {
      const others = new Map(settling);
      return others.delete(event.place) ? to(list, { settling: others }) : state;
    }
    case 'refused': {
      const first = list.find(one => one.id === event.id && (one.phase === 'leaves' || one.phase === 'waits'));
      if (!first) return state;
      const comes = [first, ...list.filter(one => one !== first && isIn(first.place, 'waits')(one))];
      const held = event.needsNewId ? undefined : first.held;
      return to(back(list, comes).map(one => (isIn(first.place, 'written')(one) ? { ...one, held } : one)));
    }
    case 'lacked': {
      const step = (one: Message): Message => ({ ...one, text: one.text + event.words });
      return to(changed(changed(list, event.id, 'written', step), event.id, 'waits', step));
    }
    case 'taken':
      // From now on a Stop means its run.
      return to(changed(list, event.id, 'leaves', one => ({ ...one, phase: 'added', stop: undefined })));
    case 'notTaken': {
      const next = changed(list, event.id, 'leaves', one => ({ ...one, phase: 'waits', isAwaited: false }));
      return to(
        back(
          next,
          next.filter(one => one.id === event.id && one.phase === 'waits' && one.stop),
        ),
      );
    }
    case 'unheard':
      return to(changed(list, event.id, 'leaves', one => ({ ...one, isAwaited: false })));
    case 'asks': {
      const { place, run } = event;
      return to(
        back(
          list,
          list.filter(one => isIn(place, 'waits')(one) && (one.answers ?? null) !== run),
        ),
      );
    }
    case 'ended': {
      const { run, late, next } = event;
      const over = list.filter(one => one.phase === 'added' && one.run === run);
      if (over.length === 0) return state;
      const left = list.filter(one => !over.includes(one) || late.includes(one.id));
      if (next !== null) return to(left.map(one => (over.includes(one) ? { ...one, run: next } : one)));
      return to(
        back(
          left,
          left.filter(one => over.includes(one)),
        ),
      );
    }
    case 'found': {
      const { place, ids, has, run, late } = event;
      const left = list.filter(one => isUnclearIn(place)(one) && ids.includes(one.id));
      if (left.length === 0) return state;
      const next = list
        .filter(one => !left.includes(one) || !has(one.id))
        .map((one): Message => {
          if (!left.includes(one)) return one;
          return run !== null && late.includes(one.id) ? { ...one, phase: 'added', run, stop: undefined } : one;
        });
      return to(
        back(
          next,
          next.filter(one => left.includes(one)),
        ),
      );
    }
    case 'shown': {
      const { place, id, text } = event;
      if (list.some(one => one.id === id))
        return to(
          changed(list, id, 'leaves', one => (one.isAwaited || one.isUnderWay ? one : { ...one, isUnderWay: true })),
        );
      return to([...list, { id, place, phase: 'leaves', text, bags: [bagNamed(id)], isUnderWay: true }]);
    }
    case 'moved':
      return to(back(list, unsentIn(list, event.from), NEW_CHAT));
    case 'deleted':
      return list.some(one => one.place === event.place) ? to(list.filter(one => one.place !== event.place)) : state;
    case 'cancelled': {
      const { place, run, ids, isHeard } = event;
      const next = list.map(one =>
        ids.includes(one.id) && one.stop === 'wanted'
          ? { ...one, stop: isHeard ? ('heard' as const) : undefined }
          : one,
      );
      if (run === null || stopped.get(place)?.run !== run) return to(next);
      const others = new Map(stopped);
      if (isHeard) others.set(place, { run, isHeard });
      else others.delete(place);
      return to(next, { stopped: others });
    }
  }
}

/** What a chat does now. */
export interface ChatNow {
  run: string | null;
  /** The run waits for words of the person, or for a decision that only buttons give. */
  waitsFor: 'words' | 'decision' | null;
  /** Nobody follows the run any more: how it stands is known only where the chat is read. */
  isLost?: boolean;
  isGone: boolean;
}

export interface Surroundings {
  chat(place: string): ChatNow;
  /**
   * Whether what lies in bags comes by itself still, or needs the person first, what was given and can't go along, and
   * whether there is more than an answer can take in.
   */
  bags(bags: readonly string[]): { comes: boolean; needs: boolean; misses: readonly unknown[]; isEmpty: boolean };
}

export type Order =
  | { do: 'read'; place: string }
  | { do: 'cancel'; place: string; run: string | null; ids: readonly string[] }
  | { do: 'make'; key: string }
  | { do: 'send' | 'join'; message: Message }
  | { do: 'add'; message: Message; run: string }
  | { do: 'outcome'; place: string; run: string }
  /** Decided at once. */
  | { do: 'tell'; event: MessageEvent };

function dueIn({ list, stopped, settling, key }: Messages, place: string, { chat, bags }: Surroundings): Order[] {
  const leaving = list.filter(isIn(place, 'leaves'));
  const now = chat(place);
  const { run, waitsFor } = now;
  const held = stopped.get(place);
  const isStopped = run !== null && held?.run === run;
  const orders: Order[] = [];
  const ids = leaving.filter(one => one.stop === 'wanted' && !one.run).map(({ id }) => id);
  const toStop = isStopped && !held.isHeard ? run : null;
  if (ids.length > 0 || toStop !== null) orders.push({ do: 'cancel', place, run: toStop, ids });
  for (const message of leaving) if (message.isUnderWay) orders.push({ do: 'join', message });
  const isWaiting = list.some(isIn(place, 'waits', 'added'));
  if ((now.isLost && isWaiting) || leaving.some(isUnclearIn(place))) orders.push({ do: 'read', place });
  const first = list.find(isIn(place, 'waits'));
  if (!first || leaving.length > 0) return orders;
  const order = ((): Order | null => {
    if (now.isGone) return { do: 'tell', event: { is: 'refused', id: first.id, needsNewId: false } };
    if (isStopped) return null;
    if (!isConversation(place)) return { do: 'make', key: place === NEW_CHAT ? key! : place.slice(asideOf('').length) };
    const asks = waitsFor === 'words' ? run : null;
    if ((asks !== null || first.answers) && first.answers !== asks)
      return { do: 'tell', event: { is: 'asks', place, run: asks } };
    const along = bags(first.bags);
    if (along.needs) return { do: 'tell', event: { is: 'refused', id: first.id, needsNewId: false } };
    if (along.comes) return null;
    const isNothing = along.isEmpty && first.text.trim() === '';
    const { missed } = first;
    if (isNothing || (missed && along.misses.some(one => !missed.includes(one))))
      return { do: 'tell', event: { is: 'refused', id: first.id, needsNewId: false } };
    if (run === null || asks !== null) return settling.has(place) ? null : { do: 'send', message: first };
    return waitsFor || first.run === run || first.isOwn || !along.isEmpty ? null : { do: 'add', message: first, run };
  })();
  return order ? [...orders, order] : orders;
}

/** All that is to be done now. Each order goes out once at a time, and its end is told as an event. */
export function due(state: Messages, surroundings: Surroundings): Order[] {
  const places = new Set([
    ...state.list.filter(one => one.phase !== 'written').map(one => one.place),
    ...state.stopped.keys(),
  ]);
  return [...places].flatMap(place => {
    const { run } = surroundings.chat(place);
    const over = new Set(state.list.filter(one => isIn(place, 'added')(one) && one.run !== run).map(one => one.run!));
    return [
      ...Array.from(over, (one): Order => ({ do: 'outcome', place, run: one })),
      ...dueIn(state, place, surroundings),
    ];
  });
}

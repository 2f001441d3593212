/** The list may show the chats of one place alone: those in the service, or those of one of the account's computers. */
import { sameJson } from '../../shared/json.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import type { ChatGroup } from '../state/conversations.ts';
import { createStore } from '../state/createStore.ts';
import { conversations } from '../state/stores.ts';

interface ShownPlace {
  placement: string;
  /** Null until they were read. */
  ids: ReadonlySet<string> | null;
  /** Where its older chats begin, if there are some. */
  next: string | null;
  hasFailed: boolean;
}

interface ChatPlaces {
  groups: readonly ChatGroup[];
  /** That of this computer. */
  here: string | null;
  /** Null shows all chats. */
  shown: ShownPlace | null;
}

export const chatPlaces = createStore<ChatPlaces>({ groups: [], here: null, shown: null });

const DEVICE = 'device:';

export async function lookForPlaces(): Promise<void> {
  const groups = await conversations.readPlaces();
  if (isRefusal(groups)) return;
  const areSeveral = groups.length > 1;
  const status = areSeveral ? await ask(api.localRunner.getStatus()) : null;
  const nodeId = !status || isRefusal(status) ? null : status.device?.nodeId;
  const found = { groups: areSeveral ? groups : [], here: nodeId ? DEVICE + nodeId : null };
  chatPlaces.set(held => (sameJson(found, { groups: held.groups, here: held.here }) ? held : { ...held, ...found }));
}

/** The nodes of the account's computers that keep chats, without this one. */
export const otherComputers = (): string[] => {
  const { groups, here } = chatPlaces.get();
  if (here === null) return [];
  const others = groups.filter(({ placement }) => placement.startsWith(DEVICE) && placement !== here);
  return others.map(({ placement }) => placement.slice(DEVICE.length));
};

/** What was listed when the place was read last: who comes later may be there, too. */
let known: ReadonlySet<string> = new Set();
let turn = 0;
/** Each page adds chats to the list itself: whether others have come is seen after it. */
let underWay = 0;
const show = (shown: ShownPlace | null) => chatPlaces.set(held => ({ ...held, shown }));

async function read(held: ShownPlace, before: string | null): Promise<void> {
  const mine = ++turn;
  const { placement, ids } = held;
  known = new Set(conversations.get().list?.map(({ id }) => id));
  underWay++;
  const page = await conversations.readPlace({ placement, ...(before !== null && { before }) });
  underWay--;
  if (mine !== turn) return;
  if (isRefusal(page)) return show({ ...held, hasFailed: true });
  known = new Set([...known, ...page.ids]);
  // Read again, the first page does not say how far the person has gone back.
  const next = ids && before === null ? held.next : page.next;
  show({ placement, ids: new Set([...(ids ?? []), ...page.ids]), next, hasFailed: false });
  follow();
}

function follow() {
  const { shown } = chatPlaces.get();
  if (underWay > 0 || !shown?.ids) return;
  if (conversations.get().list?.some(({ id }) => !known.has(id))) void read(shown, null);
}
conversations.subscribe(follow);

export function showPlace(placement: string): Promise<void> {
  const shown = { placement, ids: null, next: null, hasFailed: false };
  show(shown);
  return read(shown, null);
}

export function showAllPlaces() {
  turn++;
  show(null);
}

export async function showOlderOfPlace(): Promise<{ success: false } | null> {
  const { shown } = chatPlaces.get();
  if (shown?.next) await read(shown, shown.next);
  return chatPlaces.get().shown?.hasFailed ? { success: false } : null;
}

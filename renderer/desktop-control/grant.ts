/** Whether VeskBrell may use this computer, as the main process tells of it. */
import type { ControlGrantChange, ControlGrantStatus } from '../../window-contract/requests/desktopControl.ts';
import { asks } from '../page/asks.ts';
import { api, ask, isRefusal, lossOf, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { connection, session } from '../state/stores.ts';
import { desktopRuns } from './desktopRuns.ts';
import { desktopWords } from './desktopWords.ts';

const QUESTION = 'desktop-control-grant';

/** Elsewhere the assistant can only look, open web pages and use the clipboard. */
export const canUseApps = api.platform === 'darwin';

export const grant = createStore<ControlGrantStatus>({ feature: 'unknown', grant: null, promptDue: false });

function take(status: ControlGrantStatus) {
  grant.set(status);
  show();
}

/** Runs to which the person has said no. */
const declined = new Set<string>();

/** In each chat whose run waits for it; before there is one it stands in Tasks. */
function show() {
  const { feature, grant: held, promptDue } = grant.get();
  const isMissing = feature === 'on' && held !== null && held.state !== 'granted';
  const waiting = isMissing ? [...desktopRuns.get()].filter(([runId]) => !declined.has(runId)) : [];
  const chats = new Set<string | null>(waiting.map(([, chat]) => chat));
  if (chats.size === 0 && promptDue) chats.add(null);
  const asked = asks.get().list.filter(({ shared }) => shared === QUESTION);
  for (const { id, chat } of asked) if (!chats.has(chat)) asks.drop(id);
  // Told again, a question keeps its place.
  for (const chat of chats) if (!asked.some(one => one.chat === chat)) askIn(chat);
}

/** As it is at Core now; a refusal while nothing is known of it. */
export async function readGrant(): Promise<ControlGrantStatus | Refusal> {
  const status = await ask(api.desktopControlGrant.status(true));
  if (isRefusal(status)) return status;
  take(status);
  return status.feature === 'unknown' ? { success: false, code: 'core_unreachable' } : status;
}

/** A refusal when nothing was changed, which tells how it is now where that was changed elsewhere. */
export async function changeGrant(change: ControlGrantChange): Promise<ControlGrantStatus | Refusal> {
  const done = await ask(api.desktopControlGrant.update(change));
  if (isRefusal(done)) return done;
  take(done);
  const { ok, code, conflict } = done;
  return ok ? done : { success: false, ...(code && { code: conflict ? CONFLICT : code }), ...lossOf(done) };
}
export const CONFLICT = 'desktop_control_grant_version_conflict';

function askIn(chat: string | null) {
  const decide = (state: 'granted' | 'revoked') => async () => {
    const runs = state === 'revoked' ? [...desktopRuns.get().keys()] : [];
    const done = await changeGrant({ state });
    if (isRefusal(done)) return done;
    for (const runId of runs) declined.add(runId);
    show();
    return null;
  };
  asks.put({
    id: chat === null ? QUESTION : `${QUESTION}:${chat}`,
    // An answer counts for what waits by then. Who wants it after that asks anew.
    of: String(grant.get().grant?.version),
    shared: QUESTION,
    chat,
    since: Date.now(),
    question: desktopWords.question,
    about: canUseApps ? desktopWords.questionAbout : desktopWords.questionAboutLooking,
    choices: [
      { verb: desktopWords.allow, kind: 'primary', run: decide('granted') },
      // The run has to hear of a no. Without one there is nothing to decline yet.
      chat === null
        ? { verb: desktopWords.notNow, run: dismiss }
        : { verb: desktopWords.dontAllow, run: decide('revoked') },
    ],
  });
}

async function dismiss(): Promise<Refusal | null> {
  const status = await ask(api.desktopControlGrant.dismiss());
  if (isRefusal(status)) return status;
  take(status);
  return null;
}

desktopRuns.subscribe(show);
api.desktopControlGrant.onChanged(take);

session.onSignedIn(() => void readGrant());
// Only who has reached Core is asked.
connection.onChanged(online => void (online && session.get().phase === 'signedIn' && readGrant()));

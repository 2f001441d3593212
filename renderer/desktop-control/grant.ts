/** Whether VeskBrell may use this computer, as the main process tells of it. */
import type { ControlGrantChange, ControlGrantStatus } from '../../window-contract/requests/desktopControl.ts';
import { asks } from '../page/asks.ts';
import { api, ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { session } from '../state/stores.ts';
import { desktopWords } from './desktopWords.ts';

const UNKNOWN: ControlGrantStatus = { feature: 'unknown', grant: null, promptDue: false };
const QUESTION = 'desktop-control-grant';

export const grant = createStore<ControlGrantStatus>(UNKNOWN);

function take(status: ControlGrantStatus) {
  grant.set(status);
  if (status.promptDue) askOnce();
  else asks.drop(QUESTION);
}

/** A refusal when nothing was changed, which tells how it is now where that was changed elsewhere. */
export async function changeGrant(change: ControlGrantChange): Promise<ControlGrantStatus | Refusal> {
  const done = await ask(api.desktopControlGrant.update(change));
  if (isRefusal(done)) return done;
  take(done);
  return done.ok ? done : { success: false, ...(done.code && { code: done.conflict ? CONFLICT : done.code }) };
}
export const CONFLICT = 'desktop_control_grant_version_conflict';

function askOnce() {
  // Told again, it keeps its place.
  if (asks.get().list.some(({ id }) => id === QUESTION)) return;
  asks.put({
    ...{ id: QUESTION, chat: null, since: Date.now() },
    question: desktopWords.question,
    about: desktopWords.questionAbout,
    choices: [
      {
        verb: desktopWords.allow,
        kind: 'primary',
        async run() {
          const done = await changeGrant({ state: 'granted' });
          return isRefusal(done) ? done : null;
        },
      },
      {
        verb: desktopWords.notNow,
        async run() {
          const status = await ask(api.desktopControlGrant.dismiss());
          if (isRefusal(status)) return status;
          take(status);
          return null;
        },
      },
    ],
  });
}

api.desktopControlGrant.onChanged(take);

session.onIdentity(({ phase, identity }) => {
  grant.set(UNKNOWN);
  if (phase !== 'signedIn') return;
  void ask(api.desktopControlGrant.status()).then(status => {
    if (!isRefusal(status) && session.get().identity === identity) take(status);
  });
});

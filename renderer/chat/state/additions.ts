/** What the service does with words that are added to an answer while it is being worked on. */
import {
  orchestratorInterjectionsPath,
  orchestratorInterjectPath,
} from '../../../core-adapter/tasks/orchestratorRoutes.ts';
import { type Clock, pause, systemClock } from '../../../shared/clock.ts';
import { readable, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import type { WindowApi } from '../../../window-contract/api.ts';
import { ask, isRefusal, isUnclear } from '../../state/bridge.ts';

const readAdded = record({
  interjections: readable(record({ clientMessageId: text(512), state: text(64) })),
}); // assumed
const LATE = 'pending';

const TRIES = 3;
const AGAIN_MS = 2_000;

export type Additions = ReturnType<typeof createAdditions>;

export function createAdditions(api: Pick<WindowApi, 'core'>, clock: Clock = systemClock) {
  /** By the id of the message: whether it waits still for an answer to take it in. Null while nobody can be asked. */
  async function added(conversationId: string): Promise<ReadonlyMap<string, { isLate: boolean }> | null> {
    const path = orchestratorInterjectionsPath(conversationId);
    if (path === null) return new Map();
    for (let tries = 1; ; tries++) {
      const answer = await ask(api.core.orchestratorRequest(path));
      const told = isRefusal(answer) ? null : readAdded(answer.payload);
      if (told) return new Map(told.interjections.map(one => [one.clientMessageId, { isLate: one.state === LATE }]));
      if (isRefusal(answer) && answer.status === 404) return new Map();
      if (tries === TRIES) return null;
      await pause(clock, AGAIN_MS);
    }
  }

  return {
    added,
    /** False where it isn't taken: then it waits for the end of the answer, like any message. Null when nobody can say. */
    async add(
      conversationId: string,
      { id: clientMessageId, text: said }: { id: string; text: string },
    ): Promise<boolean | null> {
      const path = orchestratorInterjectPath(conversationId);
      if (path === null) return false;
      const body = { text: said.trim(), clientMessageId };
      const answer = await ask(api.core.orchestratorRequest(path, { method: 'POST', body }));
      if (!isRefusal(answer)) return true;
      if (!isUnclear(answer)) return false;
      // Core may have it though its answer was lost, or get it still: then it must not be sent a second time.
      const isThere = async () => (await added(conversationId))?.has(clientMessageId) ?? null;
      const found = await isThere();
      if (found !== false) return found;
      await pause(clock, AGAIN_MS);
      return isThere();
    },
  };
}

/** The main process played by a few functions: for tests of the stores, and for pages that are opened without the rest. */
import { createListeners } from '../../shared/listeners.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { WindowChannel, WindowChannels } from '../../window-contract/channels.ts';
import type { EventPayload } from '../../window-contract/eventPayloads.ts';
import type { RendererEventChannel } from '../../window-contract/events.ts';
import { makeGroups } from '../../window-contract/groups.ts';
import type { Answer, AskedArguments } from '../../window-contract/requests/request.ts';

/** What each request answers. One that is not here rejects. */
export type FakeAnswers = {
  [C in WindowChannel]?: (
    ...args: AskedArguments<WindowChannels[C]>
  ) => Answer<WindowChannels[C]> | Promise<Answer<WindowChannels[C]>>;
};

export interface FakeApi {
  api: WindowApi;
  /** May be changed at any time. */
  answers: FakeAnswers;
  /** What was asked, in order, as `['conversation:list', …arguments]`. */
  asked: [channel: string, ...args: unknown[]][];
  emit<C extends RendererEventChannel>(channel: C, payload: EventPayload<C>): void;
}

export function createFakeApi(answers: FakeAnswers = {}, facts: Partial<WindowApi> = {}): FakeApi {
  const asked: FakeApi['asked'] = [];
  const events = new Map<string, ReturnType<typeof createListeners<[unknown]>>>();
  const heardOn = (channel: string) => {
    let listeners = events.get(channel);
    if (!listeners) events.set(channel, (listeners = createListeners<[unknown]>(error => reportError(error))));
    return listeners;
  };

  const groups = makeGroups({
    async ask(channel, ...args) {
      asked.push([channel, ...args]);
      const answer = answers[channel as WindowChannel] as ((...args: unknown[]) => unknown) | undefined;
      if (!answer) throw new Error(`Nothing is made up for ${channel}.`);
      return answer(...args);
    },
    hear: (channel, listener) => heardOn(channel).add(listener),
  });

  const nothing = async () => {};
  const api: WindowApi = {
    ...groups,
    minimizeWindow: nothing,
    maximizeWindow: nothing,
    closeWindow: nothing,
    quitApp: nothing,
    on: (channel, callback) => heardOn(channel).add(callback as (payload: unknown) => void),
    removeAllListeners: channel => void events.delete(channel),
    onStepUpChanged: groups.admin.onStepUpChanged,
    reportRendererError: report => console.error('Reported:', report),
    zoomFactor: () => 1,
    platform: 'linux',
    arch: 'x64',
    version: '1.1.1',
    appName: 'VeskBrell',
    nativeApprovalReview: true,
    sandboxed: true,
    ...facts,
  };
  return { api, answers, asked, emit: (channel, payload) => heardOn(channel).tell(payload) };
}

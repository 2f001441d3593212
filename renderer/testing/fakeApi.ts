/** The main process played by a few functions: for tests of the stores, and for pages that are opened without the rest. */
import { createListeners } from '../../shared/listeners.ts';
import type { RequestMethods, WindowApi } from '../../window-contract/api.ts';
import { type WindowChannel, type WindowChannels, windowChannels } from '../../window-contract/channels.ts';
import type { EventPayload } from '../../window-contract/eventPayloads.ts';
import type { RendererEventChannel } from '../../window-contract/events.ts';
import type { Answer, Asked } from '../../window-contract/requests/request.ts';

/** What each request answers. One that is not here rejects. */
export type FakeAnswers = {
  [C in WindowChannel]?: (
    ...args: Asked<WindowChannels[C]>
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

  const methods: Record<string, Record<string, (...args: unknown[]) => Promise<unknown>>> = {};
  for (const channel of Object.keys(windowChannels) as WindowChannel[]) {
    const [area = '', action = ''] = channel.split(':');
    methods[area] ??= {};
    methods[area][action] = async (...args) => {
      asked.push([channel, ...args]);
      const answer = answers[channel] as ((...args: unknown[]) => unknown) | undefined;
      if (!answer) throw new Error(`Nothing is made up for ${channel}.`);
      return answer(...args);
    };
  }

  const nothing = async () => {};
  const api: WindowApi = {
    ...(methods as unknown as RequestMethods),
    minimizeWindow: nothing,
    maximizeWindow: nothing,
    closeWindow: nothing,
    quitApp: nothing,
    on: (channel, callback) => heardOn(channel).add(callback as (payload: unknown) => void),
    removeAllListeners: channel => void events.delete(channel),
    onStepUpChanged: () => () => {},
    reportRendererError: report => console.error('Reported:', report),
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

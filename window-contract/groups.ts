/** Makes the groups that pages call out of the tables: for the bridge, and for whoever plays the main process to a page. */
import { coreAreas, groupEvents, groups, type WindowChannels, windowChannels } from './channels.ts';
import type { AreaOf, EventRow, Hear, PlainGroup } from './requests/group.ts';
import type { Answer, AskedArguments } from './requests/request.ts';

type Groups = typeof groups;
type GroupEvents = typeof groupEvents;
type CoreArea = (typeof coreAreas)[number];
export type WindowGroups = {
  [Area in Exclude<AreaOf<keyof WindowChannels | keyof GroupEvents>, CoreArea>]: Area extends keyof Groups
    ? ReturnType<Groups[Area]>
    : PlainGroup<Area, WindowChannels, GroupEvents>;
} & {
  core: {
    [Area in CoreArea as `${Area}Request`]: (
      ...args: AskedArguments<WindowChannels[`${Area}:request`]>
    ) => Promise<Answer<WindowChannels[`${Area}:request`]>>;
  };
};

export interface GroupCalls {
  ask(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Every call is a subscription of its own. */
  hear: Hear;
}

export function makeGroups({ ask, hear }: GroupCalls): WindowGroups {
  const made: Record<string, Record<string, unknown>> = {};
  const add = (channel: string, nameOf: (action: string) => string, member: unknown) => {
    const [area = '', action = ''] = channel.split(':');
    const isOfCore = coreAreas.some(one => one === area);
    const group = (made[isOfCore ? 'core' : area] ??= {});
    group[isOfCore ? `${area}Request` : nameOf(action)] = member;
  };
  for (const channel of Object.keys(windowChannels)) {
    add(
      channel,
      action => action,
      (...args: unknown[]) => ask(channel, ...args),
    );
  }
  for (const [channel, { shape }] of Object.entries<EventRow<unknown>>(groupEvents)) {
    add(
      channel,
      name => `on${name.charAt(0).toUpperCase()}${name.slice(1)}`,
      (listener: (payload: unknown) => void) => hear(channel, payload => listener(shape(payload))),
    );
  }
  for (const [area, make] of Object.entries<(plain: never, hear: Hear) => object>(groups)) {
    made[area] = { ...make(made[area] as never, hear) };
  }
  return made as unknown as WindowGroups;
}

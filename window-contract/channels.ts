import { accountRequests } from './requests/account.ts';
import { chatRequests } from './requests/chat.ts';
import { viewRequests } from './requests/views.ts';
import { windowRequests } from './requests/window.ts';

/** Every request of the window, by channel. A later subsystem adds its own table. */
export const windowChannels = { ...windowRequests, ...chatRequests, ...accountRequests, ...viewRequests };

export type WindowChannels = typeof windowChannels;
export type WindowChannel = keyof WindowChannels;

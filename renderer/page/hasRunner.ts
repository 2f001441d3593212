import { api } from '../state/bridge.ts';

/** Windows has no Local Runner: there the assistant works in no folder, and clicks in no page. */
export const hasRunner = api.platform !== 'win32';

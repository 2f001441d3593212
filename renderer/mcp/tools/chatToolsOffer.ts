import { createStore } from '../../state/createStore.ts';

/** Core said that it doesn't tell what a chat can use: then nothing offers to show it. */
export const chatTools = createStore({ isOff: false });

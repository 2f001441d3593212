import { fieldInReach, focus } from '../../page/chatField.ts';

/** For who takes away what had the focus: the next thing is mostly to write. */
export const focusComposer = () => focus(fieldInReach());

/** What is looked at of a key while somebody writes a message. */
export interface ComposerKey {
  key: string;
  shiftKey: boolean;
  altKey: boolean;
  /** An input method puts a word together: all keys are its own. */
  isComposing: boolean;
  keyCode: number;
}

/** Some input methods tell it only by this number. */
const COMPOSING = 229;

/** Whether the key sends the message. Any other goes to the field, where Shift+Enter breaks the line. */
export const sendsMessage = ({ key, shiftKey, altKey, isComposing, keyCode }: ComposerKey): boolean =>
  key === 'Enter' && !shiftKey && !altKey && !isComposing && keyCode !== COMPOSING;

/**
 * Where the keys are meant to go over a page in which one may write. As long as none of its fields has the focus, what is
 * written there would be lost, or press once more what was pressed last: it is meant for the chat. Who goes on in the page by
 * keys has them there.
 */
import type { WebContents } from 'electron';
import { pause, systemClock } from '../../../shared/clock.ts';
import { Latest } from '../../../shared/latest.ts';
import { sensitiveOfAttributes } from '../pictures/secureFields.ts';
import type { Read } from '../window/windowKeys.ts';
import { type Cause, canBeWrittenIn, makePageUse, takesText } from './pageUse.ts';

const READING_WORLD_ID = 1997;

const USE = `(globalThis[Symbol.for('use')] ??= (${makePageUse})(${sensitiveOfAttributes}, ${takesText}))`;
const CAN_BE_WRITTEN_IN = `(${canBeWrittenIn})(${takesText})`;

const ANSWERS_WITHIN_MS = 300;
const LOOKS_EVERY_MS = 200;

/** Whether what is written beside the page may be meant for a field of it. `hasCaret`: which has the caret there. */
export const asksSecretIn = (page: WebContents, hasCaret = false): Promise<boolean> =>
  answerOf(page, `${USE}.${hasCaret ? 'hasCaretBySecret' : 'showsSecret'}()`);
/** Whether what was pressed in the page has opened a menu, which closes once the page loses the keys. */
export const hasOpenedIn = (page: WebContents): Promise<boolean> => answerOf(page, `${USE}.hasOpened()`);
/** Whether somebody who has to write elsewhere goes on there first. */
export const keepsWriter = (page: WebContents): Promise<boolean> =>
  answerOf(page, `${USE}.holdsWords() || ${USE}.hasCaretBySecret()`);

const ask = (page: WebContents, code: string): Promise<unknown> =>
  page.executeJavaScriptInIsolatedWorld(READING_WORLD_ID, [{ code }]);
const answerOf = (page: WebContents, code: string) => isSaid(ask(page, code));

async function isSaid(asked: Promise<unknown>): Promise<boolean> {
  const late = pause(systemClock, ANSWERS_WITHIN_MS).then(() => false);
  return (await Promise.race([asked, late]).catch(() => false)) === true;
}

/** A page sees nothing of other sites' frames. What has the caret there is told to it until it has answered. */
async function tellOfFrame(page: WebContents, answer: Promise<unknown>) {
  let isOver = false;
  const end = () => void (isOver = true);
  answer.then(end, end);
  for (let isFirst = true; !isOver && !page.isDestroyed(); isFirst = false) {
    const { focusedFrame: frame, mainFrame } = page;
    if (frame && frame !== mainFrame) {
      // There is no world of our own in a frame, so nothing stays there.
      const isIdle = await isSaid(frame.executeJavaScript(`!${CAN_BE_WRITTEN_IN}`));
      if (!isOver) await ask(page, `${USE}.seeFrame(${!isIdle})`);
    } else if (!isFirst) return;
    await pause(systemClock, LOOKS_EVERY_MS);
  }
}

/** Answers how the page is read right now, or null. `onChange`: from now on it is, or needs the keys itself. */
export function followUse(page: WebContents, onChange: (isRead: boolean) => void): () => Read | null {
  const looks = new Latest();
  let read: Read | null = null;
  const end = () => {
    looks.end();
    read = null;
  };
  async function look(first: Cause) {
    const turn = looks.next();
    try {
      for (let cause = first; ; cause = 'focused') {
        const asked = ask(page, `${USE}.readingAfter(${JSON.stringify(cause)})`);
        tellOfFrame(page, asked).catch(() => {});
        const answer = await asked;
        if (!turn.current) return;
        const wasRead = read !== null;
        read = answer as Read | null;
        if (cause === first || wasRead !== (read !== null)) onChange(read !== null);
      }
    } catch {
      // It has gone.
      if (turn.current) end();
    }
  }
  page.on('did-navigate', end);
  page.on('dom-ready', () => void look('loaded'));
  page.on('before-input-event', (_event, { type, key }) => {
    if (type !== 'keyDown') return;
    if (key === 'Tab') {
      end();
      void look('tab');
    }
    // Something else is chosen there by now.
    if (key.startsWith('Arrow') && read) read = { ...read, isPressed: false };
  });
  page.on('before-mouse-event', (_event, input) => {
    const { type, button, x, y } = input as Electron.MouseInputEvent;
    if (type === 'mouseDown') end();
    if (type !== 'mouseUp' || button === 'right') return;
    // The platform tells places in the window's pixels.
    const zoom = page.getZoomFactor();
    void look({ x: x / zoom, y: y / zoom });
  });
  return () => read;
}

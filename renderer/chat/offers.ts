import { lazy } from 'react';
import { ImageIcon, MicrophoneIcon } from '../design/icons.tsx';
import { shortcutText } from '../design/Kbd.tsx';
import { asks, ongoingWork, whileAsked } from '../page/asks.ts';
import { markPlace } from '../page/markPlace.ts';
import type { Offers } from '../page/slots.ts';
import { speechWords } from '../speech/speechWords.ts';
import { startSpeaking } from '../speech/voice.ts';
import { isRefusal, type Refusal } from '../state/bridge.ts';
import { conversations, route, settings } from '../state/stores.ts';
import { closePicture } from '../viewers/shownPicture.ts';
import { commonWords } from '../words/common.ts';
import { runPictureOf, runPictureView } from './pictures/runPicture.ts';
import { chatWords } from './state/chatWords.ts';
// What a chat asks the person is told also while none is open.
import './state/stores.ts';

const carriedOver = new Set<string>();

/** Core sums up what was said, which takes a while: asked again meanwhile, it still makes one chat. */
async function carryOver(chat: string): Promise<Refusal | null> {
  if (carriedOver.has(chat)) return null;
  carriedOver.add(chat);
  const id = `carry-over:${chat}`;
  const isStillHere = markPlace();
  ongoingWork.put({ id, chat, words: chatWords.carryingOver });
  const made = await conversations.carryOver(chat, settings.get().language);
  carriedOver.delete(chat);
  ongoingWork.drop(id);
  if (made === null) return null;
  if (!isRefusal(made)) {
    asks.drop(id);
    if (isStillHere()) route.openChat(made.id);
    return null;
  }
  const drop = async () => {
    asks.drop(id);
    return null;
  };
  const isOffered = made.status !== 404;
  asks.put({
    id,
    of: whileAsked(id),
    chat,
    since: Date.now(),
    question: isOffered ? chatWords.notCarriedOver : chatWords.noCarryOver,
    choices: [
      ...(isOffered ? [{ verb: commonWords.retry, kind: 'primary' as const, run: () => carryOver(chat) }] : []),
      { verb: commonWords.dismiss, run: drop },
    ],
  });
  return made;
}

const KEYS = 'CmdOrCtrl+Shift+.';

export const offers: Offers = {
  starts: [
    {
      id: 'voice',
      icon: MicrophoneIcon,
      words: speechWords.yourVoice,
      about: () => ({
        zh: speechWords.pressAndSpeak.zh(shortcutText(KEYS)),
        en: speechWords.pressAndSpeak.en(shortcutText(KEYS)),
      }),
      run: startSpeaking,
      needsCore: true,
    },
  ],
  chatActions: [{ id: 'carry-over', group: 'becomes', words: chatWords.carryOver, run: chat => void carryOver(chat) }],
  views: [
    {
      kind: 'runPicture',
      icon: ImageIcon,
      wish: 560,
      title: ref => runPictureOf(ref)?.title ?? '',
      Body: lazy(() => import('./pictures/RunPictureView.tsx')),
      close(ref) {
        const picture = runPictureOf(ref);
        if (picture) closePicture(runPictureView(picture.pictureRef));
      },
    },
  ],
};

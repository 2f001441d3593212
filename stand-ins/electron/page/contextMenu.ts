import { toApplicationAddress } from '../session/schemes.ts';
import type { WebFrameMain } from './frames.ts';
import type { WatchedMenu } from './pageWatcher.ts';

export type ContextMenuParams = Omit<Electron.ContextMenuParams, 'frame'> & { frame: WebFrameMain | null };

/** What the page told of a click, with all that Electron tells besides. There is no spelling checker here. */
export function contextMenuParams(watched: WatchedMenu, frame: WebFrameMain, pageURL: string): ContextMenuParams {
  return {
    ...watched,
    linkURL: toApplicationAddress(watched.linkURL),
    srcURL: toApplicationAddress(watched.srcURL),
    frame,
    pageURL,
    frameURL: frame.parent ? frame.url : '',
    titleText: '',
    altText: '',
    suggestedFilename: '',
    selectionRect: { x: watched.x, y: watched.y, width: 0, height: 0 },
    selectionStartOffset: 0,
    referrerPolicy: { url: pageURL, policy: 'strict-origin-when-cross-origin' },
    misspelledWord: '',
    dictionarySuggestions: [],
    frameCharset: 'UTF-8',
    formControlType: 'none',
    spellcheckEnabled: false,
    menuSourceType: 'mouse',
    mediaFlags: {
      inError: false,
      isPaused: false,
      isMuted: false,
      hasAudio: false,
      isLooping: false,
      isControlsVisible: false,
      canToggleControls: false,
      canPrint: false,
      canSave: false,
      canShowPictureInPicture: false,
      isShowingPictureInPicture: false,
      canRotate: false,
      canLoop: false,
    },
  };
}

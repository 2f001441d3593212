/** Pointing at elements, bound to this window. */
import { systemClock } from '../../shared/clock.ts';
import type { WindowMessage } from '../../window-contract/requests/chat.ts';
import { type ShownArtifact, shownArtifactOf } from '../artifacts/shownArtifact.ts';
import { focusComposer } from '../chat/composer/focusComposer.ts';
import { chats, outbox } from '../chat/state/stores.ts';
import { losesOnReload } from '../page/busy.ts';
import { panes } from '../page/openView.ts';
import { api, ask } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { settings } from '../state/stores.ts';
import { wordsIn } from '../words/useWords.ts';
import { createPointing, POINTING_OWNER } from './pointing.ts';
import { pointingWords } from './pointingWords.ts';
import { finishedPage } from './shownPreview.ts';

const { preview, surfacePopover } = api;

export const pointing = createPointing({
  preview: {
    select: mode => void ask(preview.desktopSelect(mode)),
    clearSelection: () => void ask(preview.desktopClearSelection()),
    editing: isActive => void ask(preview.desktopSelectionEditing(isActive)),
    edit: command => void ask(preview.desktopSurfaceEdit(command)),
  },
  popover: {
    show: input => void ask(surfacePopover.show(input)),
    hide: () => void ask(surfacePopover.hide(POINTING_OWNER)),
  },
  placeOf: () => finishedPage.lies.get().at,
  chats,
  send(...message) {
    // Like after every other message.
    focusComposer();
    return outbox.say(...message);
  },
  isReady: chat => outbox.stateOf(chat) === 'ready',
  stop: outbox.stop,
  words() {
    const { language } = settings.get();
    return { ...wordsIn(pointingWords, language), isChinese: language === 'zh' };
  },
  clock: systemClock,
});

// What is written stands in a window of its own.
losesOnReload(() => pointing.get().phase === 'asking');
// The preview stays for the next page, which knows nothing of this.
addEventListener('pagehide', pointing.end);

let scrolled: { artifactId: string | null; to: { x: number; y: number } } | null = null;
/** Where the person is in the page, so that its next version begins there. */
export const scrolledPlace = (artifactId: string | null) => (scrolled?.artifactId === artifactId ? scrolled.to : null);
/** Out of sight a page is a pixel wide and lies elsewhere. It may not find back by itself. */
let wasAway = false;

function hearScroll(to: { x: number; y: number }) {
  if (!finishedPage.lies.get().at) return;
  const artifactId = finishedPage.shown.get().now?.artifactId ?? null;
  const before = wasAway ? scrolledPlace(artifactId) : null;
  wasAway = false;
  if (before && Math.abs(before.x - to.x) + Math.abs(before.y - to.y) > 0.01) {
    return void ask(preview.desktopRestoreScroll(before));
  }
  scrolled = { artifactId, to };
}

preview.onDesktopSelection(report => {
  if (report.type === 'scroll') hearScroll(report.scroll);
  pointing.hear(report);
});
surfacePopover.onAppEvent(pointing.act);
finishedPage.lies.subscribe(() => {
  wasAway ||= finishedPage.lies.get().at === null;
  pointing.moved();
});
// It goes with a window that is hidden.
document.addEventListener('visibilitychange', () => document.hidden || pointing.moved());
finishedPage.shown.subscribe(() => {
  const { now } = finishedPage.shown.get();
  const { page } = pointing.get();
  // Another page, or none: what was pointed at is gone.
  if (now?.status !== 'open' || now.artifactVersionId !== page?.artifactVersionId) pointing.end();
});

/** What a page was before its change, and what it became, by version. */
export const otherSide = createStore<Readonly<Record<string, { is: 'before' | 'after'; page: ShownArtifact }>>>({});

export function showInstead(from: ShownArtifact, to: ShownArtifact) {
  for (const { tabs } of panes.get().values()) {
    for (const { kind, ref } of tabs) {
      if (kind === 'artifact' && shownArtifactOf(ref)?.artifactVersionId === from.artifactVersionId) {
        panes.become({ kind, ref }, { kind, ref: to });
      }
    }
  }
}

/** The changed page takes the place of the one that was pointed at. */
function replace({ message: { runId, assistantArtifact } }: { message: WindowMessage }) {
  const { page, runId: changedBy } = pointing.get();
  const changed = runId && runId === changedBy ? shownArtifactOf(assistantArtifact) : null;
  if (!changed || !page || changed.artifactId !== page.artifactId) return;
  // Cards are told again, also while the person looks at the page as it was.
  if (changed.artifactVersionId === page.artifactVersionId || otherSide.get()[changed.artifactVersionId]) return;
  const { chat: _, ...before } = page;
  otherSide.set(held => ({
    ...held,
    [changed.artifactVersionId]: { is: 'before', page: before },
    [before.artifactVersionId]: { is: 'after', page: changed },
  }));
  showInstead(before, changed);
}
api.on('chat:complete', replace);
api.on('conversation:artifact', replace);

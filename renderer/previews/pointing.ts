/**
 * A person points at an element of a previewed page and says what should change about it. That goes to the chat as a
 * message. While the assistant works on it, the page shows what becomes of the element; what comes to nothing is undone.
 */
import type { LiveSurfaceRect, LiveSurfaceSelection } from '../../core-adapter/live-surface/liveSurfaceBridge.ts';
import {
  assistantRunSurfaceEditStepId,
  foldAssistantRunSurfaceEdit,
} from '../../core-adapter/run-step-facts/surfaceEditFacts.ts';
import type { Cancel, Clock } from '../../shared/clock.ts';
import { surfaceAnchorFromRatio } from '../../window-contract/previews/surfacePopoverPlacement.ts';
import type { PreviewReport, SurfaceEditCommand } from '../../window-contract/requests/views/desktopPreviews.ts';
import type {
  SurfacePopoverAppEvent,
  SurfacePopoverContent,
  SurfacePopoverShowInput,
} from '../../window-contract/requests/views/surfacePopover.ts';
import type { ViewBounds } from '../../window-contract/requests/views/views.ts';
import type { ShownArtifact } from '../artifacts/shownArtifact.ts';
import type { Chat } from '../chat/state/chatState.ts';
import { isRunning, type LiveRun } from '../chat/state/liveRun.ts';
import { createStore } from '../state/createStore.ts';
import type { Spoken } from '../words/useWords.ts';
import type { pointingWords } from './pointingWords.ts';

export type PointedPage = ShownArtifact & { chat: string };

export interface Pointing {
  phase: 'off' | 'pointing' | 'asking' | 'changing';
  page: PointedPage | null;
  /** The run that changes the page. Its new version takes the place of this one. */
  runId: string | null;
}
const OFF: Pointing = { phase: 'off', page: null, runId: null };

export interface PointingOptions {
  preview: {
    select(mode: { enabled: boolean; zh: boolean }): void;
    clearSelection(): void;
    editing(isActive: boolean): void;
    edit(command: SurfaceEditCommand): void;
  };
  popover: { show(input: SurfacePopoverShowInput): void; hide(): void };
  /** Where the preview lies in the window; null while it is out of sight. */
  placeOf(): ViewBounds | null;
  chats: { of(id: string): Chat; subscribe(listener: () => void): () => void };
  isReady(chat: string): boolean;
  /** Resolves when Core has the message, or it came back. */
  send(chat: string, text: string, more: Record<string, unknown>): Promise<void>;
  stop(chat: string): void;
  words(): Spoken<typeof pointingWords> & { isChinese: boolean };
  clock: Clock;
}

export const POINTING_OWNER = 'element-change';
/** How often the page shows more of an element that is being written. */
const SHOW_EVERY_MS = 100;
const SUMMARY = 80;

export function createPointing(options: PointingOptions) {
  const { preview, popover, chats, clock } = options;
  const store = createStore<Pointing>(OFF);
  let chosen: (LiveSurfaceSelection & { documentPath?: string }) | null = null;
  let rect: LiveSurfaceRect | null = null;
  let content: Partial<SurfacePopoverContent> & Pick<SurfacePopoverContent, 'mode'> = { mode: 'input' };
  /** Until it was sent or given up: its page may have gone meanwhile. */
  let typed = '';
  let nonce = 0;
  let seq = 0;
  let stopFollowing: Cancel | null = null;

  const set = (next: Partial<Pointing>) => store.set(held => ({ ...held, ...next }));

  function showPopover(focus = false) {
    const container = options.placeOf();
    const { phase } = store.get();
    if (!chosen || !rect || !container || (phase !== 'asking' && phase !== 'changing')) return popover.hide();
    const t = options.words();
    popover.show({
      ownerId: POINTING_OWNER,
      container,
      anchor: surfaceAnchorFromRatio(rect, container),
      focus,
      content: {
        summary: chosen.text.slice(0, SUMMARY) || chosen.tagName || t.element,
        valueNonce: nonce,
        value: typed,
        labels: {
          dialog: t.whatChanges,
          input: t.whatChanges,
          placeholder: t.example,
          submit: t.change,
          cancel: t.cancel,
          stop: t.stop,
          retry: t.again,
        },
        ...content,
      },
    });
  }

  /** Asks for the words, with what was written before. */
  function ask(error = '') {
    // Escape leaves the mode again, and not the page.
    if (store.get().phase === 'changing') preview.select({ enabled: true, zh: options.words().isChinese });
    set({ phase: 'asking' });
    content = { mode: error ? 'failed' : 'input', error };
    nonce++;
    preview.editing(true);
    showPopover(true);
  }

  function backToPointing() {
    set({ phase: 'pointing', runId: null });
    typed = '';
    chosen = null;
    popover.hide();
    preview.editing(false);
    preview.clearSelection();
    preview.select({ enabled: true, zh: options.words().isChinese });
  }

  function end() {
    if (store.get().phase === 'off') return;
    set({ phase: 'off' });
    // Nobody tells the page any more how it ends.
    if (stopFollowing) undo();
    stopFollowing?.();
    chosen = null;
    popover.hide();
    preview.editing(false);
    preview.select({ enabled: false, zh: false });
    preview.clearSelection();
  }

  const edit = (
    command:
      | { type: 'edit.begin' | 'edit.rollback' }
      | { type: 'edit.preview'; html: string }
      | { type: 'edit.end'; status: 'success' | 'failed' },
  ) => chosen && preview.edit({ ...command, selector: chosen.selector, seq: ++seq } as SurfaceEditCommand);
  function undo() {
    edit({ type: 'edit.rollback' });
    edit({ type: 'edit.end', status: 'failed' });
  }

  async function submit(text: string) {
    const { page, phase } = store.get();
    const t = options.words();
    typed = text;
    if (!page || !chosen || phase !== 'asking' || text.trim() === '') return;
    if (!options.isReady(page.chat)) return ask(t.busy);
    const { chat, artifactId, artifactVersionId } = page;
    const before = new Set(chats.of(chat).runs.keys());
    set({ phase: 'changing', runId: null });
    content = { mode: 'status', statusText: t.changing };
    preview.select({ enabled: false, zh: false });
    edit({ type: 'edit.begin' });
    showPopover();
    follow(chat, before);
    const more = { surfaceSelection: chosen, artifactReference: { artifactId, artifactVersionId } }; // assumed
    await options.send(chat, text, more);
    const { problem } = chats.of(chat);
    // Nothing goes on: it was stopped before it left, and stands in the field of the chat.
    const isTakenBack = store.get().runId === null && options.isReady(chat);
    if (store.get().phase !== 'changing' || (!problem && !isTakenBack)) return;
    stopFollowing?.();
    undo();
    if (problem) ask(t.notSent);
    else backToPointing();
  }

  /** Shows the page what the run makes of the element, from the facts that it has reported. */
  function follow(chat: string, before: ReadonlySet<string>) {
    stopFollowing?.();
    let seen: LiveRun['events'] | null = null;
    const facts: unknown[] = [];
    let shown: string | null = null;
    let cancelShowing: Cancel | null = null;

    function show() {
      cancelShowing = null;
      const { html, fallback, linesGenerated } = foldAssistantRunSurfaceEdit(facts);
      const t = options.words();
      if (fallback && shown !== null) edit({ type: 'edit.rollback' });
      else if (!fallback && html !== null && html !== shown) edit({ type: 'edit.preview', html });
      shown = fallback ? null : html;
      const statusText = fallback ? t.wholePage(linesGenerated ?? 0) : t.changing;
      if (content.mode !== 'status' || content.statusText === statusText) return;
      content = { mode: 'status', statusText };
      showPopover();
    }

    const stop = chats.subscribe(() => {
      const run = [...chats.of(chat).runs.values()].findLast(one => !before.has(one.runId));
      if (!run?.run) return;
      if (store.get().runId !== run.runId) set({ runId: run.runId });
      const fresh = (seen ? run.events.since(seen) : run.events.toArray()).filter(assistantRunSurfaceEditStepId);
      seen = run.events;
      facts.push(...fresh);
      if (fresh.length > 0) cancelShowing ??= clock.after(SHOW_EVERY_MS, show);
      if (!isRunning(run)) finish(run);
    });
    stopFollowing = () => {
      stop();
      cancelShowing?.();
      stopFollowing = null;
    };

    function finish({ run }: LiveRun) {
      stopFollowing?.();
      const { status } = foldAssistantRunSurfaceEdit(facts);
      if (run?.status === 'succeeded') {
        show();
        if (status === 'completed') edit({ type: 'edit.end', status: 'success' });
        else undo();
        typed = '';
        return end();
      }
      undo();
      if (run?.status === 'cancelled') backToPointing();
      else ask(options.words().notChanged);
    }
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    start(page: PointedPage) {
      if (store.get().phase !== 'off') end();
      if (store.get().page?.artifactId !== page.artifactId) typed = '';
      set({ phase: 'pointing', page, runId: null });
      preview.select({ enabled: true, zh: options.words().isChinese });
    },
    end,
    /** The preview has moved, or gone out of sight. */
    moved: () => showPopover(),
    /** What the page reports is anybody's: it decides where the field stands, and never that something is sent. */
    hear(report: PreviewReport) {
      const { phase } = store.get();
      if (report.type === 'exit' && phase !== 'off') end();
      if (report.type === 'selection' && report.selection && phase === 'pointing') {
        const { selection, documentPath } = report;
        chosen = { ...selection, ...(documentPath && { documentPath }) };
        ({ rect } = selection);
        ask();
      }
      if (report.type === 'selection.rect' && (phase === 'asking' || phase === 'changing')) {
        ({ rect } = report);
        showPopover();
      }
    },
    act(event: SurfacePopoverAppEvent) {
      if (event.ownerId !== POINTING_OWNER) return;
      const { phase, page } = store.get();
      if (event.type === 'input') typed = event.text;
      if (event.type === 'submit') void submit(event.text);
      if (event.type === 'cancel' && phase === 'asking') {
        // They go on in the chat: the page would take the next words for itself, and a blank would choose there.
        typed = '';
        end();
      }
      if (event.type === 'stop' && phase === 'changing' && page) options.stop(page.chat);
    },
  };
}
export type PointingStore = ReturnType<typeof createPointing>;

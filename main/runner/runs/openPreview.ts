/** Shows previews and clicked links beside the chat, or in the person's own browser. The window names an id, never an address. */
import { randomBytes } from 'node:crypto';
import { linkPreviewTarget } from '../../../core-contracts/runner/runs/linkTarget.ts';
import {
  isLinkPreviewId,
  isLocalPreviewId,
  type LocalPreviewFact,
  plainAddress,
} from '../../../core-contracts/runner/runs/previewFact.ts';
import type { Log } from '../../../shared/log.ts';
import type { LocalRunnerPreviewState } from '../../../window-contract/requests/runner/runnerRuns.ts';
import { hostError } from '../connection/hostError.ts';
import { call } from '../connection/operation.ts';
import type { RunnerLink } from '../connection/runnerLink.ts';
import type { RunFolders } from '../folders/runFolders.ts';
import type { LocalPreviewTarget, Previews } from './previews.ts';

/** One isolated view over a place in the window, confined to the preview's port or to the public web. */
export interface PreviewView {
  open(of: {
    previewId: string;
    url: string;
    port: number;
    mode: 'loopback' | 'web';
  }): Promise<LocalRunnerPreviewState> | LocalRunnerPreviewState;
  closeIfShowing(previewId: string): unknown;
  /** Where the file lies that its page led to last. */
  fileOf(previewId: string): string | null;
}

export interface OpenPreviewOptions {
  link: Pick<RunnerLink, 'current'>;
  previews: Previews;
  runFolders: Pick<RunFolders, 'projectOfRun'>;
  /** Null while there is none. */
  previewView(): PreviewView | null;
  /** In the person's browser. */
  openExternal?(url: string): Promise<unknown>;
  log: Pick<Log, 'info'>;
}

const MAX_LINKS = 8;

export function createPreviewOpener(options: OpenPreviewOptions) {
  const { link, previews, runFolders, previewView, openExternal, log } = options;
  const { targets } = previews;

  const checkedId = (previewId: unknown): string => {
    if (!isLocalPreviewId(previewId)) throw hostError('preview_request_invalid');
    return previewId;
  };
  function found(previewId: string): LocalPreviewTarget {
    const target = targets.get(previewId);
    if (!target) throw hostError('preview_not_found');
    return target;
  }
  async function openInBrowser(url: string) {
    if (!openExternal) return { opened: false };
    await openExternal(url);
    return { opened: true };
  }

  function factOf(previewId: string, { kind, port, runId, rootId }: LocalPreviewTarget): LocalPreviewFact {
    const projectId = runFolders.projectOfRun(rootId, runId);
    return { previewId, kind, port, runId, rootId, projectId, phase: 'ready', reason: null };
  }

  return {
    openPreview: (id: unknown) =>
      call(async () => {
        const previewId = checkedId(id);
        const view = previewView();
        if (!view) throw hostError('local_preview_view_unavailable');
        if (!targets.has(previewId) && !isLinkPreviewId(previewId)) await previews.listPreviews();
        const { url, port, web } = found(previewId);
        return view.open({ previewId, url, port, mode: web ? 'web' : 'loopback' });
      }, 'preview_open_failed'),

    openPreviewInBrowser: (id: unknown, what?: unknown) =>
      call(async () => {
        const previewId = checkedId(id);
        const { kind, link: isLink, url, port } = found(previewId);
        // Its address holds the token that opens the folder.
        if (kind === 'static') return { opened: false };
        const file = what === 'file' && previewView()?.fileOf(previewId);
        if (file) return openInBrowser(file);
        return openInBrowser(isLink ? url : `http://127.0.0.1:${port}/`);
      }, 'preview_open_failed'),

    /** Of a link that was clicked: the preview on its port, or a page of its own. */
    openLinkPreview: (address: unknown) =>
      call(async () => {
        const page = linkPreviewTarget(address);
        if (!page) throw hostError('preview_request_invalid');
        const { url, port, loopback } = page;
        if (loopback) {
          if (link.current()) await previews.listPreviews();
          const served = [...targets].findLast(([, target]) => !target.link && target.port === port);
          if (served) return factOf(...served);
        }
        const links = [...targets].filter(([, target]) => target.link);
        for (const [oldest] of links.slice(0, Math.max(0, links.length - MAX_LINKS + 1))) targets.delete(oldest);
        const previewId = `preview_link_${randomBytes(16).toString('hex')}`;
        const target: LocalPreviewTarget = {
          url,
          port,
          runId: null,
          rootId: null,
          kind: 'dev_server',
          link: true,
          ...(!loopback && { web: true }),
        };
        targets.set(previewId, target);
        return factOf(previewId, target);
      }, 'preview_open_failed'),

    openLinkInBrowser: (address: unknown, reason: unknown) =>
      call(async () => {
        const url = plainAddress(address);
        if (!url || !/^https?:$/.test(url.protocol)) throw hostError('preview_request_invalid');
        if (reason === 'embed_failed') {
          log.info('A link the preview panel could not load was opened in the system browser.');
        }
        return openInBrowser(url.href);
      }, 'preview_open_failed'),
  };
}

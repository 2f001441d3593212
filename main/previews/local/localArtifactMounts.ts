/** Documents that exist only in this process, each under an address and an origin of its own. */
import { createHash, randomBytes } from 'node:crypto';
import type { LocalDraftCanvasRuntime } from './canvasRuntime.ts';
import { LOCAL_DRAFT_CANVAS_SCRIPT, LOCAL_DRAFT_CANVAS_SCRIPT_SHA256 } from './draftCanvas.ts';
import { CANVAS_PATH, draftCanvasPage, draftViewerPage } from './draftViewer.ts';
import { localDocumentCsp } from './localArtifactCsp.ts';

export const LOCAL_ARTIFACT_SCHEME = 'vesk-artifact';
export const LOCAL_ARTIFACT_MAX_BYTES = 8 * 1024 * 1024;
export const LOCAL_DRAFT_MAX_CHARS = 512_000;

const HOST = /^a[0-9a-f]{32}$/;

export type LocalArtifactKind = 'committed' | 'draft' | 'sandbox';

/** Why a document got no address. */
export class LocalArtifactError extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}

export interface LocalArtifactMount {
  host: string;
  url: string;
}

interface Mounted {
  owner: string;
  /** Null for what it does not have. */
  answer(path: string): { html: string | Uint8Array<ArrayBuffer>; csp: string } | null;
  latest?: string;
}

/** Null for anything but the plain address of a mount. */
export function localArtifactAddress(raw: string): { host: string; path: string } | null {
  const url = URL.parse(raw);
  if (url?.protocol !== `${LOCAL_ARTIFACT_SCHEME}:` || !HOST.test(url.hostname)) return null;
  if (url.port || url.search || url.hash || url.username || url.password) return null;
  return { host: url.hostname, path: url.pathname || '/' };
}

export interface LocalArtifactMountsOptions {
  kinds: readonly LocalArtifactKind[];
  /** Who may frame a committed document or a component. */
  frameAncestors?: readonly string[];
}

/** What one partition serves. It is handed to it as `handle`. */
export class LocalArtifactMounts {
  readonly #kinds: readonly LocalArtifactKind[];
  readonly #frameAncestors: readonly string[];
  readonly #mounts = new Map<string, Mounted>();

  constructor({ kinds, frameAncestors = [] }: LocalArtifactMountsOptions) {
    this.#kinds = kinds;
    this.#frameAncestors = frameAncestors;
  }

  readonly handle = ({ url, method }: Pick<Request, 'url' | 'method'>): Response => {
    const address = localArtifactAddress(url);
    const answer = address && this.#mounts.get(address.host)?.answer(address.path);
    if (!answer) return new Response(null, { status: 404 });
    if (method !== 'GET') return new Response(null, { status: 405 });
    return new Response(answer.html, {
      headers: {
        'content-type': 'text/html; charset=utf-8',
        'content-security-policy': answer.csp,
        'x-content-type-options': 'nosniff',
        'referrer-policy': 'no-referrer',
        'cache-control': 'no-store',
      },
    });
  };

  mountDocument(kind: 'committed' | 'sandbox', bytes: Uint8Array, owner: string): LocalArtifactMount {
    this.#admit(kind);
    if (bytes.byteLength === 0) throw new LocalArtifactError('local_artifact_empty');
    if (bytes.byteLength > LOCAL_ARTIFACT_MAX_BYTES) throw new LocalArtifactError('local_artifact_too_large');
    // A copy: who read the bytes may use their memory again.
    const html = new Uint8Array(bytes);
    let text: string;
    try {
      text = new TextDecoder('utf-8', { fatal: true }).decode(html);
    } catch {
      throw new LocalArtifactError('local_artifact_not_text');
    }
    const { csp } = localDocumentCsp(text, this.#frameAncestors);
    return this.#mount({ owner, answer: path => (path === '/' ? { html, csp } : null) });
  }

  mountDraft(owner: string, { runtime }: { runtime: LocalDraftCanvasRuntime | null }): LocalArtifactMount {
    this.#admit('draft');
    const digest = createHash('sha256').update(LOCAL_DRAFT_CANVAS_SCRIPT).digest('hex');
    if (digest !== LOCAL_DRAFT_CANVAS_SCRIPT_SHA256) throw new LocalArtifactError('local_draft_canvas_changed');
    const mounted: Mounted = { owner, answer: () => null };
    const mount = this.#mount(mounted);
    const canvas = draftCanvasPage(mount.host, runtime);
    mounted.answer = path => {
      if (path === '/') return draftViewerPage(mount.host, mounted.latest ?? null);
      return path === CANVAS_PATH ? canvas : null;
    };
    return mount;
  }

  updateDraft(host: string, html: string): void {
    const mounted = this.#mounts.get(host);
    if (mounted) mounted.latest = html;
  }

  has(host: string): boolean {
    return this.#mounts.has(host);
  }

  unmount(host: string): void {
    this.#mounts.delete(host);
  }

  unmountOwner(owner: string): void {
    for (const [host, mounted] of this.#mounts) if (mounted.owner === owner) this.#mounts.delete(host);
  }

  clear(): void {
    this.#mounts.clear();
  }

  #admit(kind: LocalArtifactKind) {
    if (!this.#kinds.includes(kind)) throw new LocalArtifactError('local_artifact_kind_refused');
  }

  #mount(mounted: Mounted): LocalArtifactMount {
    const host = `a${randomBytes(16).toString('hex')}`;
    this.#mounts.set(host, mounted);
    return { host, url: `${LOCAL_ARTIFACT_SCHEME}://${host}/` };
  }
}

import {
  type IsolatedImageFacts,
  type IsolatedImageSource,
  type IsolatedImageViewState,
  type IsolatedImageZoom,
  parseIsolatedImageSource,
} from '../../window-contract/viewers/isolatedImage.ts';
import { sha256InTurns, workInTurns } from '../shared/files/inTurns.ts';
import {
  ISOLATED_IMAGE_PAGE_CSP,
  ISOLATED_IMAGE_SCHEME,
  isolatedImagePageHtml,
  isolatedImageZoomCss,
  nextIsolatedImageZoom,
} from './imagePage.ts';
import { sniffIsolatedImage } from './imageSniff.ts';
import type { IsolatedImageSourceRead } from './imageSources.ts';
import {
  contentHeaders,
  type IsolatedKind,
  IsolatedView,
  type IsolatedViewPlatform,
  refusedAnswer,
  type ViewerContent,
} from './isolatedView.ts';
import { MemoryMediaBody } from './mediaBodies.ts';

/** One that never comes must not hold up all later ones. */
const STYLE_MAX_MS = 3000;
const ISOLATED_IMAGE_PARTITION = 'vesk-isolated-image-v1';

export interface IsolatedImageViewOptions extends IsolatedViewPlatform {
  readSource(source: IsolatedImageSource): Promise<IsolatedImageSourceRead>;
  emit(state: IsolatedImageViewState): void;
  /** The person pressed Escape: the keys go back to the window's page. */
  leave?(): void;
}

/** Held until the view has them, and no longer. */
function imageContent(given: Uint8Array, { mimeType, byteLength }: IsolatedImageFacts): ViewerContent {
  let bytes: Uint8Array | null = given;
  return {
    isHeld: () => bytes !== null,
    release() {
      bytes = null;
    },
    answer() {
      const body = bytes && new MemoryMediaBody(bytes).stream(0, byteLength - 1);
      bytes = null;
      return body ? new Response(body, { headers: contentHeaders(mimeType, byteLength) }) : refusedAnswer(410);
    },
  };
}

/** One picture at a time, decoded neither here nor in the window's page. */
export class IsolatedImageView {
  readonly #options: IsolatedImageViewOptions;
  readonly #view: IsolatedView<IsolatedImageFacts>;
  #state: IsolatedImageViewState = { status: 'idle', viewId: null, code: null };
  #zoomStyle: string | null = null;
  #zooming: Promise<unknown> = Promise.resolve();

  constructor(options: IsolatedImageViewOptions) {
    this.#options = options;
    this.#view = new IsolatedView(this.#kind(), options, {
      changed: ({ facts, ...change }) => {
        this.#zoomStyle = null;
        this.#publish({ ...change, image: facts, ...(change.status === 'open' && { zoom: 'fit' as const }) });
      },
      escaped: () => {
        options.leave?.();
        options.emit({ ...structuredClone(this.#state), escape: true });
      },
    });
  }

  async #opened(reading: Promise<IsolatedImageSourceRead>, isWanted: () => boolean) {
    const read = await reading;
    if (!read.ok || !isWanted()) return read.ok ? { ok: false as const, code: 'image_source_failed' } : read;
    const { bytes, declared, label } = read;
    const sniffed = sniffIsolatedImage(bytes, declared);
    if (!sniffed.ok) return sniffed;
    const { ok, ...facts } = sniffed;
    void sha256InTurns(bytes, workInTurns()).then(digest => {
      const { mimeType, byteLength } = facts;
      this.#options.log.info(`Isolated image: ${mimeType}, ${byteLength} bytes, sha256 ${digest.slice(0, 12)}.`);
    });
    return { ok, facts, label, content: imageContent(bytes, facts) };
  }

  #kind(): IsolatedKind<IsolatedImageFacts> {
    return {
      codes: 'image_view',
      name: 'Isolated image view',
      isFetchedOnce: true,
      policy: ISOLATED_IMAGE_PAGE_CSP,
      scheme: ISOLATED_IMAGE_SCHEME,
      host: 'view',
      path: 'image',
      partition: { name: ISOLATED_IMAGE_PARTITION },
      html: (address, _facts, { title, brokenText }) => isolatedImagePageHtml(title, address, brokenText),
      open: (named, isWanted) => {
        const source = parseIsolatedImageSource(named);
        return source && this.#opened(this.#options.readSource(source), isWanted);
      },
    };
  }

  #publish(state: IsolatedImageViewState) {
    this.#state = state;
    this.#options.emit(structuredClone(state));
  }

  state = (): IsolatedImageViewState => structuredClone(this.#state);
  holdsBytes = (): boolean => this.#view.holdsContent;
  setBounds = (bounds: unknown): boolean => this.#view.setBounds(bounds);
  setObscured = (isObscured: boolean) => this.#view.setObscured(isObscured);
  focus = (): boolean => this.#view.focus();

  async open(request: unknown): Promise<IsolatedImageViewState> {
    await this.#view.open(request);
    return this.state();
  }

  /** What this process reads by itself: the page named no source, only its place. */
  async openRead(request: unknown, read: () => Promise<IsolatedImageSourceRead>): Promise<IsolatedImageViewState> {
    await this.#view.open(request, (_source, isWanted) => this.#opened(read(), isWanted));
    return this.state();
  }

  async close(reason?: string): Promise<IsolatedImageViewState> {
    await this.#view.close(reason);
    return this.state();
  }

  /** One after the other, so that no earlier style stays in the page. */
  setZoom(request: unknown): Promise<{ zoom: IsolatedImageZoom | null; code?: string }> {
    const zoomed = this.#zooming.then(() => this.#zoom(request));
    this.#zooming = zoomed.catch(() => {});
    return zoomed;
  }

  async #zoom(request: unknown): Promise<{ zoom: IsolatedImageZoom | null; code?: string }> {
    const { page, bounds } = this.#view;
    const { status, image, zoom: current = 'fit' } = this.#state;
    const unavailable = { zoom: null, code: 'image_view_unavailable' };
    if (!page || status !== 'open' || !image) return unavailable;
    const zoom = nextIsolatedImageZoom(current, request, image, bounds);
    if (zoom === null) return { zoom, code: 'image_view_request_invalid' };
    const css = isolatedImageZoomCss(zoom, image);
    const before = this.#zoomStyle;
    try {
      // The new one comes first: in between the picture would jump.
      const style = css === null ? null : await page.ask(it => it.insertCSS(css), { withinMs: STYLE_MAX_MS });
      if (this.#view.page !== page) return unavailable;
      this.#zoomStyle = style;
      if (before !== null) await page.ask(it => it.removeInsertedCSS(before), { withinMs: STYLE_MAX_MS });
    } catch {
      return unavailable;
    }
    if (this.#view.page !== page) return unavailable;
    this.#publish({ ...this.#state, zoom });
    return { zoom };
  }
}

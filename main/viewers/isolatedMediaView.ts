import {
  type IsolatedMediaFacts,
  type IsolatedMediaSource,
  type IsolatedMediaViewState,
  parseIsolatedMediaSource,
} from '../../window-contract/viewers/isolatedMedia.ts';
import { DEAD_PROXY } from '../shared/views/hardenedPartition.ts';
import {
  contentHeaders,
  escapedMarkup,
  type IsolatedKind,
  IsolatedView,
  type IsolatedViewPlatform,
  refusedAnswer,
  type ViewerContent,
} from './isolatedView.ts';
import type { MediaBody } from './mediaBodies.ts';
import { parseMediaRange } from './mediaRange.ts';
import { sniffIsolatedMedia } from './mediaSniff.ts';
import type { IsolatedMediaOpenedSource } from './mediaSources.ts';

const ISOLATED_MEDIA_SCHEME = 'vesk-media';
const ISOLATED_MEDIA_PARTITION = 'vesk-isolated-media-v1';
const ISOLATED_MEDIA_PAGE_CSP =
  "default-src 'none'; media-src vesk-media:; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'";

const STYLE = `
html, body { height: 100%; margin: 0; background: #000; }
video { display: block; width: 100%; height: 100%; object-fit: contain; }
body.audio { display: grid; place-items: center; background: light-dark(#f3f3f1, #282624); color-scheme: light dark; }
audio { width: min(100% - 24px, 720px); }
`;
const CONTROLS =
  'controls preload="metadata" controlslist="nodownload nofullscreen noremoteplayback noplaybackrate" disableremoteplayback';

export function isolatedMediaPageHtml(address: string, kind: IsolatedMediaFacts['kind'], title: string): string {
  const more = kind === 'video' ? ' playsinline disablepictureinpicture' : '';
  return [
    '<!doctype html><html><head><meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${escapedMarkup(ISOLATED_MEDIA_PAGE_CSP)}">`,
    '<meta name="referrer" content="no-referrer"><meta http-equiv="x-dns-prefetch-control" content="off">',
    `<title>${escapedMarkup(title)}</title><style>${STYLE}</style></head><body class="${kind}">`,
    `<${kind} src="${escapedMarkup(address)}" ${CONTROLS}${more}></${kind}></body></html>`,
  ].join('');
}

export interface IsolatedMediaViewOptions extends IsolatedViewPlatform {
  openSource(source: IsolatedMediaSource, isWanted: () => boolean): Promise<IsolatedMediaOpenedSource>;
  /** Whoever is signed in, as a text that stays the same for them. */
  currentAccount(): string | null;
  emit(state: IsolatedMediaViewState): void;
  /** The person pressed Escape: the keys go back to the window's page. */
  leave?(): void;
}

function mediaContent(given: MediaBody, mimeType: string, isStillTheirs: () => boolean): ViewerContent {
  let body: MediaBody | null = given;
  return {
    isHeld: () => body !== null,
    release() {
      body?.dispose();
      body = null;
    },
    refuses: () => (isStillTheirs() ? null : 'media_view_account_changed'),
    answer(request) {
      if (!body) return refusedAnswer(410);
      const { size } = body;
      const range = parseMediaRange(request.headers.get('range'), size);
      if (range === 'invalid' || range === 'unsatisfiable') {
        return refusedAnswer(416, { 'Content-Range': `bytes */${size}`, 'Accept-Ranges': 'bytes' });
      }
      const { start, end } = range ?? { start: 0, end: size - 1 };
      const headers = { ...contentHeaders(mimeType, end - start + 1), 'Accept-Ranges': 'bytes' };
      return new Response(body.stream(start, end), {
        status: range ? 206 : 200,
        headers: range ? { ...headers, 'Content-Range': `bytes ${start}-${end}/${size}` } : headers,
      });
    },
  };
}

/** One player at a time. Sound and films are read as they are played, by the account that opened them alone. */
export class IsolatedMediaView {
  readonly #view: IsolatedView<IsolatedMediaFacts>;
  #state: IsolatedMediaViewState = { status: 'idle', viewId: null, code: null };

  constructor(options: IsolatedMediaViewOptions) {
    const { emit, leave } = options;
    this.#view = new IsolatedView(kindOf(options), options, {
      changed: ({ facts, ...change }) => {
        this.#state = { ...change, media: facts };
        emit(this.state());
      },
      escaped: () => {
        leave?.();
        emit({ ...this.state(), escape: true });
      },
    });
  }

  state = (): IsolatedMediaViewState => structuredClone(this.#state);
  holdsBody = (): boolean => this.#view.holdsContent;
  setBounds = (bounds: unknown): boolean => this.#view.setBounds(bounds);
  setObscured = (isObscured: boolean) => this.#view.setObscured(isObscured);
  focus = (): boolean => this.#view.focus();

  async open(request: unknown): Promise<IsolatedMediaViewState> {
    await this.#view.open(request);
    return this.state();
  }

  async close(reason?: string): Promise<IsolatedMediaViewState> {
    await this.#view.close(reason);
    return this.state();
  }
}

function kindOf({ openSource, currentAccount }: IsolatedMediaViewOptions): IsolatedKind<IsolatedMediaFacts> {
  const account = () => {
    try {
      return currentAccount();
    } catch {
      return null;
    }
  };
  async function opened(source: IsolatedMediaSource, isWanted: () => boolean) {
    const theirs = account();
    const read = await openSource(source, isWanted);
    if (!read.ok) return read;
    const { body, declaredMime, name, label } = read;
    // A source that breaks while its headers are read has said nothing of use.
    const sniffed = isWanted()
      ? await sniffIsolatedMedia({ size: body.size, readAt: body.readAt, declaredMime, name }).catch(() => null)
      : null;
    if (!sniffed?.ok) {
      body.dispose();
      return sniffed ?? { ok: false as const, code: 'media_source_failed' };
    }
    const { ok, ...facts } = sniffed;
    return { ok, facts, label, content: mediaContent(body, facts.mimeType, () => account() === theirs) };
  }
  return {
    codes: 'media_view',
    name: 'Isolated media player',
    isFetchedOnce: false,
    policy: ISOLATED_MEDIA_PAGE_CSP,
    scheme: ISOLATED_MEDIA_SCHEME,
    host: 'player',
    path: 'media',
    partition: { name: ISOLATED_MEDIA_PARTITION, proxy: DEAD_PROXY },
    html: (address, { kind }, { title }) => isolatedMediaPageHtml(address, kind, title),
    open(named, isWanted) {
      const source = parseIsolatedMediaSource(named);
      return source && opened(source, isWanted);
    },
  };
}

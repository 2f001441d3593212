/**
 * The preview of an artifact in a frame of the product's own site, and the talk with the page in it. In this application
 * the main process shows previews, so its pages get the mode `desktop`.
 */
import {
  ArtifactPreviewLaunchErrorV1,
  ArtifactPreviewLaunchRevokeResponseV1,
} from '../../core-contracts/artifacts/previewDelivery.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import {
  AssistantArtifactPreviewTransportError,
  type AssistantArtifactWebLaunchInput,
  parseAssistantArtifactBffLaunchResponse,
} from '../artifacts/assistantArtifactPreviewTransport.ts';
import {
  isLiveSurfacePageSource,
  type LiveSurfaceEditAck,
  type LiveSurfaceRect,
  type LiveSurfaceSelection,
  liveSurfaceEditMessage,
  liveSurfaceReadyProtocol,
  parseLiveSurfaceEditAck,
  parseLiveSurfaceRect,
  parseLiveSurfaceScroll,
  parseLiveSurfaceSelection,
  VESK_SURFACE_BRIDGE_PROTOCOL_V2,
} from '../live-surface/liveSurfaceBridge.ts';

export * from '../live-surface/liveSurfaceBridge.ts';
export * from '../run-step-facts/surfaceEditFacts.ts';

type LiveSurfaceProtocol = ReturnType<typeof liveSurfaceReadyProtocol>;

export type AssistantArtifactPreviewLaunchMode = 'web' | 'desktop' | 'unavailable';

export interface PreviewSurroundings {
  platform?: unknown;
  location?: { protocol: string } | undefined;
  desktopPreviewBridge?: unknown;
}

export function assistantArtifactPreviewLaunchMode(options: PreviewSurroundings): AssistantArtifactPreviewLaunchMode {
  const platform = String(options.platform ?? '');
  if (platform === 'web') return options.location?.protocol === 'https:' ? 'web' : 'unavailable';
  if (['', 'ios', 'android', 'mobile'].includes(platform)) return 'unavailable';
  return options.desktopPreviewBridge === true ? 'desktop' : 'unavailable';
}

export class AssistantArtifactPreviewHttpError extends Error {
  override readonly name = 'AssistantArtifactPreviewHttpError';
  readonly status: number;
  readonly code: string;
  constructor(status: number, code: string) {
    super(`Assistant artifact preview request failed: HTTP ${status}.`);
    this.status = status;
    this.code = code;
  }
}

const PROTOCOL = VESK_SURFACE_BRIDGE_PROTOCOL_V2;
export const liveSurfaceProductSource = (protocol: unknown): string =>
  protocol === 2 ? PROTOCOL.productSource : PROTOCOL.legacyProductSource;

type Post = (message: JsonRecord) => void;

export function liveSurfaceV2Controls(protocol: LiveSurfaceProtocol, post: Post) {
  let seq = 0;
  return {
    protocol,
    edit(command: unknown): void {
      if (protocol !== 2) return;
      const message = liveSurfaceEditMessage(command, ++seq);
      if (message) post(message);
    },
    restoreScroll(scroll: unknown): void {
      const place = parseLiveSurfaceScroll(scroll);
      if (place) post({ type: 'scroll.restore', ...place });
    },
  };
}

export interface LiveSurfaceControls extends ReturnType<typeof liveSurfaceV2Controls> {
  select(enabled: boolean): void;
  clear(): void;
  editing(active: boolean): void;
  focus(): void;
}
export interface LiveSurfaceHandlers {
  /** The page's own words are Chinese. */
  zh?: boolean;
  onReady(controls: LiveSurfaceControls): void;
  onSelection(selection: LiveSurfaceSelection | null): void;
  onExit?(): void;
  onEditAck?(ack: LiveSurfaceEditAck): void;
  onScroll?(scroll: { x: number; y: number }): void;
  onSelectionRect?(rect: LiveSurfaceRect | null): void;
}

/** True when the message was one of the second protocol, also when it could not be read. */
export function routeLiveSurfaceV2Message(
  data: JsonRecord,
  handlers: Pick<LiveSurfaceHandlers, 'onEditAck' | 'onScroll' | 'onSelectionRect'>,
): boolean {
  const value = own(data, 'value');
  switch (own(data, 'type')) {
    case 'edit.ack': {
      const ack = parseLiveSurfaceEditAck(value);
      if (ack) handlers.onEditAck?.(ack);
      return true;
    }
    case 'scroll': {
      const scroll = parseLiveSurfaceScroll(value);
      if (scroll) handlers.onScroll?.(scroll);
      return true;
    }
    case 'selection.rect': {
      const rect = value === null ? null : parseLiveSurfaceRect(value);
      if (value === null || rect) handlers.onSelectionRect?.(rect);
      return true;
    }
    default:
      return false;
  }
}

/** The frame that holds the page, and the window that hears it. */
export interface LiveSurfaceFrame {
  contentWindow: { postMessage(message: unknown, targetOrigin: string): void } | null;
  addEventListener(type: 'load', listener: () => void): void;
  removeEventListener(type: 'load', listener: () => void): void;
  focus(): void;
  remove(): void;
}
type Heard = { source: unknown; origin: string; data: unknown };
export interface LiveSurfaceWindow {
  addEventListener(type: 'message', listener: (event: Heard) => void): void;
  removeEventListener(type: 'message', listener: (event: Heard) => void): void;
}

export interface WebLaunchOptions extends PreviewSurroundings {
  window: LiveSurfaceWindow;
  fetch(path: string, request: JsonRecord): Promise<{ ok: boolean; status: number; json(): Promise<unknown> }>;
  /** Makes the frame, without access to the site's own origin, and opens the launched page in it. */
  openFrame(launch: JsonRecord, channel: string): LiveSurfaceFrame;
  clock?: Clock;
}
export interface WebLaunchInput extends AssistantArtifactWebLaunchInput {
  interaction: boolean;
  liveSurface: LiveSurfaceHandlers;
}

export const LIVE_SURFACE_READY_MS = 15_000;
const LAUNCH_PATH = '/api/artifacts/preview-session/launch'; // assumed
const REVOKE_PATH = '/api/artifacts/preview-session/revoke';

export function createAssistantArtifactWebLaunchController(options: WebLaunchOptions) {
  const { window, openFrame, clock = systemClock } = options;
  let current = 0;
  let close = () => {};

  function checkMode() {
    if (assistantArtifactPreviewLaunchMode(options) === 'web') return;
    throw new Error('Artifact previews are launched in a frame only on the product site.');
  }
  /** Whatever was launched before hears nothing any more. */
  function supersede(): () => boolean {
    const mine = ++current;
    close();
    close = () => {};
    return () => mine === current;
  }

  async function post(path: string, body: object): Promise<unknown> {
    const response = await options.fetch(path, {
      method: 'POST',
      credentials: 'include',
      headers: { Accept: 'application/json', 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    });
    const answer = await response.json().catch(() => null);
    if (response.ok) return answer;
    const code = ArtifactPreviewLaunchErrorV1(answer)?.error.code ?? 'artifact_preview_launch_invalid';
    throw new AssistantArtifactPreviewHttpError(response.status, code);
  }

  function connect(frame: LiveSurfaceFrame, channel: string, input: WebLaunchInput, isCurrent: () => boolean) {
    const { artifactId, artifactVersionId, liveSurface } = input;
    return new Promise<void>((resolve, reject) => {
      let protocol: LiveSurfaceProtocol | null = null;
      const send = (source: string, message: JsonRecord) => {
        // The frame's origin is opaque, so no other can be named. Nothing secret is in these.
        if (isCurrent()) frame.contentWindow?.postMessage({ source, channel, ...message }, '*');
      };
      const post: Post = message => send(liveSurfaceProductSource(protocol), message);
      const onLoad = () => {
        for (const version of [2, 1]) send(liveSurfaceProductSource(version), { type: 'connect' });
      };
      const onMessage = ({ source, origin, data }: Heard) => {
        const isOfPage = isCurrent() && source === frame.contentWindow && origin === 'null' && isRecord(data);
        if (!isOfPage || !isLiveSurfacePageSource(own(data, 'source')) || own(data, 'channel') !== channel) return;
        const [type, value] = [own(data, 'type'), own(data, 'value')];
        if (protocol === null) {
          const isMeant =
            isRecord(value) &&
            own(value, 'artifactId') === artifactId &&
            own(value, 'artifactVersionId') === artifactVersionId;
          if (type !== 'ready' || !isMeant) return;
          stopWaiting();
          protocol = liveSurfaceReadyProtocol(value, own(data, 'source'));
          liveSurface.onReady({
            ...liveSurfaceV2Controls(protocol, post),
            select: enabled => post({ type: 'select', enabled, zh: liveSurface.zh === true }),
            clear: () => post({ type: 'clear' }),
            editing: active => post({ type: 'editing', active }),
            focus: () => void (isCurrent() && frame.focus()),
          });
          return resolve();
        }
        if (routeLiveSurfaceV2Message(data, liveSurface)) return;
        if (type === 'selection') {
          const selection = value === null ? null : parseLiveSurfaceSelection(value);
          if (value === null || selection) liveSurface.onSelection(selection);
        } else if (type === 'exit' && value === null) liveSurface.onExit?.();
      };
      const end = (why: string) => {
        stopWaiting();
        window.removeEventListener('message', onMessage);
        frame.removeEventListener('load', onLoad);
        frame.remove();
        reject(new Error(why));
      };
      const stopWaiting = clock.after(LIVE_SURFACE_READY_MS, () => end('Live Surface bridge did not become ready.'));
      close = () => end('Live Surface bridge was closed.');
      window.addEventListener('message', onMessage);
      frame.addEventListener('load', onLoad);
    });
  }

  return {
    async launch(input: WebLaunchInput): Promise<{ status: 'connected' }> {
      checkMode();
      const isCurrent = supersede();
      const { artifactId, artifactVersionId, interaction } = input;
      const answer = await post(LAUNCH_PATH, { artifactId, artifactVersionId, interaction });
      const { launch } = parseAssistantArtifactBffLaunchResponse(answer, input, clock.now());
      if (!isCurrent()) throw new Error('Live Surface bridge was closed.');
      const channel = crypto.randomUUID();
      await connect(openFrame(launch, channel), channel, input, isCurrent);
      return { status: 'connected' };
    },
    async revoke(): Promise<{ status: 'revoked' }> {
      checkMode();
      supersede();
      const answer = await post(REVOKE_PATH, {});
      if (!ArtifactPreviewLaunchRevokeResponseV1(answer)) throw new AssistantArtifactPreviewTransportError();
      return { status: 'revoked' };
    },
  };
}

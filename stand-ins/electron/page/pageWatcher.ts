/** What a person does in a page that the main process must know, and what the page's scripts ask the system for. */
export type FromWatcher =
  | { type: 'context-menu'; params: WatchedMenu }
  | { type: 'focus' | 'blur' | 'resize' }
  /** Where the person last pressed, in the page as a whole and in the window's pixels. */
  | { type: 'press'; x: number; y: number }
  | { type: 'title'; title: string }
  | { type: 'icons'; addresses: string[] }
  /** `isApart`: in a frame of another site, which has a process of its own. */
  | { type: 'input'; input: WatchedInput; zoom: number; isApart?: boolean }
  | { type: 'permission'; id: number; permission: AskedPermission };

export interface AskedPermission {
  name: 'media' | 'notifications';
  mediaTypes?: ('audio' | 'video')[];
}

export type WatchedInput = Electron.InputEvent & { x?: number; y?: number };

export type WatchedMenu = Pick<
  Electron.ContextMenuParams,
  | 'x'
  | 'y'
  | 'linkURL'
  | 'linkText'
  | 'srcURL'
  | 'mediaType'
  | 'hasImageContents'
  | 'isEditable'
  | 'selectionText'
  | 'editFlags'
>;

/** Runs in a world that the page cannot reach, as source text. `scale`: of the screen. */
export function pageWatcher(binding: string, secret: string, scale: number) {
  const post = (globalThis as unknown as Record<string, (text: string) => void>)[binding]!;
  const tell = (message: FromWatcher) => post(JSON.stringify(message));

  const zoom = () => devicePixelRatio / scale;
  /** In all that its process draws of the page, and in the window's pixels: a zoomed page counts in larger ones. */
  const placeOf = ({ clientX: x, clientY: y }: MouseEvent) => {
    for (let inner: Window = window; inner.frameElement; inner = inner.parent) {
      const frame = inner.frameElement.getBoundingClientRect();
      x += frame.x;
      y += frame.y;
    }
    return { x: x * zoom(), y: y * zoom() };
  };
  const press = (event: MouseEvent) => event.isTrusted && tell({ type: 'press', ...placeOf(event) });
  for (const name of ['pointerdown', 'contextmenu'] as const) window.addEventListener(name, press, true);
  window.addEventListener('contextmenu', event => {
    // A page that offers a menu of its own has stopped the event by now.
    if (!event.isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    tell({ type: 'context-menu', params: menuAt(event) });
  });
  const inputs: Record<string, Electron.InputEvent['type']> = {
    mousemove: 'mouseMove',
    mousedown: 'mouseDown',
    mouseup: 'mouseUp',
    wheel: 'mouseWheel',
    touchstart: 'touchStart',
    keydown: 'rawKeyDown',
    keypress: 'char',
    keyup: 'keyUp',
  };
  for (const [name, type] of Object.entries(inputs)) {
    const report = (event: Event) => {
      if (!event.isTrusted) return;
      const place = event instanceof MouseEvent ? placeOf(event) : {};
      tell({ type: 'input', input: { type, ...place }, zoom: zoom() });
    };
    window.addEventListener(name, report, { capture: true, passive: true });
  }
  for (const type of ['focus', 'blur'] as const) {
    window.addEventListener(type, event => event.target === window && tell({ type }));
  }
  if (window === window.top) {
    window.addEventListener('resize', () => tell({ type: 'resize' }));
    let title = '';
    let icons = '';
    const look = () => {
      if (document.title !== title) tell({ type: 'title', title: (title = document.title) });
      const links = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]');
      const own = location.protocol.startsWith('http') ? [`${location.origin}/favicon.ico`] : [];
      const addresses = links.length > 0 ? [...links].map(({ href }) => href) : own;
      if (addresses.join('\n') === icons) return;
      icons = addresses.join('\n');
      tell({ type: 'icons', addresses });
    };
    document.addEventListener('DOMContentLoaded', () => {
      look();
      new MutationObserver(look).observe(document.head, { subtree: true, childList: true, characterData: true });
    });
  }
  window.addEventListener(`${secret}?`, event => tell({ type: 'permission', ...(event as CustomEvent).detail }));
  Object.defineProperty(globalThis, `${binding}Answer`, {
    value: (id: number, granted: boolean) =>
      window.dispatchEvent(new CustomEvent(`${secret}!`, { detail: { id, granted } })),
  });

  function menuAt(event: MouseEvent): WatchedMenu {
    const [target] = event.composedPath() as Element[];
    const element = target instanceof Element ? target : document.body;
    const link = element.closest('a[href]');
    const image = element.closest('img, canvas, video, audio');
    const kind = image ? ({ IMG: 'image', CANVAS: 'canvas', VIDEO: 'video', AUDIO: 'audio' } as const) : null;
    const field = element.closest('input, textarea');
    const isText =
      field instanceof HTMLTextAreaElement || (field instanceof HTMLInputElement && field.selectionStart !== null);
    const isEditable = (isText && !field.readOnly && !field.disabled) || (element as HTMLElement).isContentEditable;
    const selected = isText ? field.value.slice(field.selectionStart!, field.selectionEnd!) : `${getSelection() ?? ''}`;
    return {
      x: event.clientX,
      y: event.clientY,
      linkURL: link instanceof HTMLAnchorElement ? link.href : '',
      linkText: link?.textContent ?? '',
      srcURL: image && 'currentSrc' in image ? String(image.currentSrc) : '',
      mediaType: kind?.[image!.tagName as keyof typeof kind] ?? 'none',
      hasImageContents: image instanceof HTMLImageElement && image.naturalWidth > 0,
      isEditable,
      selectionText: selected,
      editFlags: {
        canUndo: isEditable,
        canRedo: isEditable,
        canCut: isEditable && selected !== '',
        canCopy: selected !== '',
        canPaste: isEditable,
        canDelete: isEditable && selected !== '',
        canSelectAll: true,
        canEditRichly: (element as HTMLElement).isContentEditable,
      },
    };
  }
}

/**
 * Runs in the page's own world, before its scripts. The browser's protocol reports no request for a permission, so
 * each one is announced first; the answer is then the browser's own.
 */
export function permissionRequests(secret: string) {
  let lastId = 0;
  const waiting = new Map<number, (granted: boolean) => void>();
  const dispatch = EventTarget.prototype.dispatchEvent.bind(window);
  window.addEventListener(`${secret}!`, event => {
    const { id, granted } = (event as CustomEvent<{ id: number; granted: boolean }>).detail;
    waiting.get(id)?.(granted);
    waiting.delete(id);
  });
  const announce = (permission: AskedPermission) =>
    new Promise<boolean>(resolve => {
      waiting.set(++lastId, resolve);
      dispatch(new CustomEvent(`${secret}?`, { detail: { id: lastId, permission } }));
    });

  const media = globalThis.MediaDevices?.prototype;
  const getUserMedia = media?.getUserMedia;
  if (getUserMedia) {
    media.getUserMedia = async function (constraints) {
      const mediaTypes = (['audio', 'video'] as const).filter(type => constraints?.[type]);
      if (mediaTypes.length > 0 && !(await announce({ name: 'media', mediaTypes }))) {
        throw new DOMException('Permission denied', 'NotAllowedError');
      }
      return getUserMedia.call(this, constraints);
    };
  }
  const notification = globalThis.Notification;
  const requestPermission = notification?.requestPermission;
  if (requestPermission) {
    notification.requestPermission = async callback => {
      await announce({ name: 'notifications' });
      return requestPermission.call(notification, callback);
    };
  }
}

import { colorOf } from '../color.ts';
import { Layer } from '../page/place.ts';
import type { Sight } from '../page/sight.ts';
import { sessionOf } from '../session/session.ts';
import { WebContents } from '../webContents.ts';
import { WindowPage } from './windowPage.ts';

type Rectangle = Electron.Rectangle;

/** What holds others in an order: the last one lies on top. */
export class View {
  readonly children: View[] = [];
  /** For the stand-in itself: what this view lies in. */
  parent: View | null = null;
  #bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #isVisible = true;

  addChildView(view: View, index?: number) {
    if (view === this || view.holds(this)) throw new Error('A view cannot be added to itself.');
    // One that is here already only changes its place in the order.
    if (view.parent === this) this.children.splice(this.children.indexOf(view), 1);
    else view.parent?.removeChildView(view);
    this.children.splice(index ?? this.children.length, 0, view);
    view.parent = this;
    this.root().draw();
  }

  removeChildView(view: View) {
    const at = this.children.indexOf(view);
    if (at < 0) return;
    this.children.splice(at, 1);
    view.parent = null;
    view.draw();
    this.root().draw();
  }

  getBounds = (): Rectangle => ({ ...this.#bounds });
  getVisible = () => this.#isVisible;

  setBounds({ x, y, width, height }: Rectangle) {
    this.#bounds = { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
    this.root().draw();
  }

  setVisible(visible: boolean) {
    this.#isVisible = visible;
    this.root().draw();
  }

  /** Only pages are drawn here; a colour beside them has nothing to lie on. */
  setBackgroundColor(_color: string) {}

  /** For the stand-in itself. */
  holds(view: View): boolean {
    return this.children.some(child => child === view || child.holds(view));
  }

  /** For the stand-in itself. */
  root(): View {
    return this.parent?.root() ?? this;
  }

  /** For the stand-in itself: neither this view nor one around it is hidden. */
  isShownInside(): boolean {
    return this.#isVisible && (this.parent?.isShownInside() ?? true);
  }

  /** For the stand-in itself: puts every page in this view where it belongs. */
  draw() {
    this.layOut({ x: 0, y: 0 }, false, 0);
  }

  /** For the stand-in itself. Answers the number of the last layer. */
  layOut(origin: Electron.Point, isShown: boolean, order: number): number {
    const { x, y } = this.#bounds;
    const inside = { x: origin.x + x, y: origin.y + y };
    const isSeen = isShown && this.#isVisible;
    let last = this.layOutPage({ ...this.#bounds, ...inside }, isSeen, order);
    for (const child of this.children) last = child.layOut(inside, isSeen, last);
    return last;
  }

  protected layOutPage(_bounds: Rectangle, _isShown: boolean, order: number): number {
    return order;
  }
}

/** The whole of a window: its own page lies below all views. */
export class ContentView extends View {
  readonly #page: WindowPage | null;
  /** For the stand-in itself. */
  readonly window: { readonly webContents: WebContents; isVisible(): boolean };

  constructor(page: WindowPage | null, window: ContentView['window']) {
    super();
    this.#page = page;
    this.window = window;
  }

  override addChildView(view: View, index?: number) {
    if (!this.#page) throw new Error('Only windows of the default partition hold views here.');
    super.addChildView(view, index);
  }

  override draw() {
    this.layOut({ x: 0, y: 0 }, true, 0);
  }
}

/** A page of its own, laid over that of the window. */
export class WebContentsView extends View {
  readonly webContents: WebContents;
  readonly #layer: Layer;
  #background = '';
  /** Out of every window a page keeps the size that it had, and at first it has none. */
  #size = { width: 0, height: 0 };

  constructor({ webPreferences = {} }: Pick<Electron.WebContentsViewConstructorOptions, 'webPreferences'> = {}) {
    super();
    const session = sessionOf(webPreferences);
    this.#layer = new Layer(WindowPage.forViews(), session, false);
    this.webContents = new WebContents(webPreferences, session, this.#layer);
    this.webContents.drawing.sight = () => this.#sight();
    this.webContents.bringForward = () => {
      const window = this.root();
      if (window instanceof ContentView) window.window.webContents.bringForward();
    };
    if (webPreferences.focusOnNavigation !== false) this.webContents.on('did-navigate', () => this.webContents.focus());
    this.setBackgroundColor('#FFFFFF');
  }

  override setBackgroundColor(color: string) {
    const { r, g, b, a } = colorOf(color);
    this.#background = `rgb(${r} ${g} ${b} / ${a})`;
    this.root().draw();
    // For pictures of the page alone.
    this.webContents.tell(session =>
      session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a } }),
    );
  }

  #sight(): Sight {
    const window = this.root();
    const { width, height } = this.#size;
    if (!(window instanceof ContentView) || width * height === 0) return 'nowhere';
    return window.window.isVisible() && this.isShownInside() ? 'seen' : 'hidden';
  }

  /**
   * A page that is not seen lies below the others, where it goes on and can be photographed. So does one that was moved
   * out of the window: the browser would never draw it there.
   */
  protected override layOutPage(bounds: Rectangle, isShown: boolean, order: number): number {
    const { width, height } = bounds;
    if (this.root() instanceof ContentView) this.#size = { width, height };
    const isSeen = isShown && width > 0 && height > 0 && bounds.x + width > 0 && bounds.y + height > 0;
    const place = isSeen ? bounds : { x: 0, y: 0, ...this.#size };
    if (this.#sight() !== 'seen') this.#layer.loseKeys();
    this.#layer.put({
      bounds: place,
      order: isSeen ? order + 1 : -1,
      isClickThrough: false,
      background: this.#background,
    });
    return order + 1;
  }
}

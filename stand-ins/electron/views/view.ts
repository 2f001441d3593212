import { colorOf } from '../color.ts';
import { Layer } from '../page/place.ts';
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

  constructor(page: WindowPage | null) {
    super();
    this.#page = page;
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

  constructor({ webPreferences = {} }: Pick<Electron.WebContentsViewConstructorOptions, 'webPreferences'> = {}) {
    super();
    const session = sessionOf(webPreferences);
    this.#layer = new Layer(WindowPage.forViews(), session, false);
    this.webContents = new WebContents(webPreferences, session, this.#layer);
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

  /**
   * A page that is not seen lies below the others, where it goes on and can be photographed. So does one that was moved
   * out of the window: the browser would never draw it there.
   */
  protected override layOutPage(bounds: Rectangle, isShown: boolean, order: number): number {
    const { width, height } = bounds;
    const isSeen = isShown && width > 0 && height > 0 && bounds.x + width > 0 && bounds.y + height > 0;
    const size = width > 0 && height > 0 ? { width, height } : { width: 800, height: 600 };
    const place = isSeen ? bounds : { x: 0, y: 0, ...size };
    this.#layer.put({
      bounds: place,
      order: isSeen ? order + 1 : -1,
      isClickThrough: false,
      background: this.#background,
    });
    return order + 1;
  }
}

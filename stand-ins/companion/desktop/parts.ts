/** What the played desktop is made of. All places are in points; those of a window in points of the whole desktop. */
export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Display {
  id: number;
  bounds: Rect;
  scaleFactor: number;
}

export type Role = 'AXButton' | 'AXCheckBox' | 'AXStaticText' | 'AXTextField' | 'AXTextArea' | 'AXSecureTextField';

export interface Element {
  role: Role;
  title: string;
  /** Seen from the window's corner. */
  frame: Rect;
  value?: string;
  enabled?: boolean;
  /** What a press does. */
  press?: (desktop: Acts, window: Window) => void;
}

export interface Window {
  id: number;
  title: string;
  frame: Rect;
  elements: Element[];
  /** An open panel that covers the window until it is answered. */
  dialog?: { folder: string };
}

export interface MenuItem {
  title: string;
  items?: MenuItem[];
  disabled?: boolean;
  choose?: (desktop: Acts, app: App) => void;
}

export interface App {
  pid: number;
  bundleId: string;
  name: string;
  /** From the lowest to the one in front. */
  windows: Window[];
  menus: MenuItem[];
}

/** What the content of a window may do to the desktop around it. */
export interface Acts {
  focus(element: Element | null): void;
  openDialog(window: Window): void;
  newWindow(app: App, window: Omit<Window, 'id'>): void;
}

export const rectHolds = ({ x, y, width, height }: Rect, at: { x: number; y: number }) =>
  at.x >= x && at.y >= y && at.x < x + width && at.y < y + height;

export const placedRect = (window: Window, { frame }: Element): Rect => ({
  x: window.frame.x + frame.x,
  y: window.frame.y + frame.y,
  width: frame.width,
  height: frame.height,
});

export const isText = ({ role }: Element) =>
  role === 'AXTextField' || role === 'AXTextArea' || role === 'AXSecureTextField';

/**
 * Lets a person point at an element of a page of others, by mouse or keys, and shows there what becomes of it. The page gets
 * nothing of this: no function, no global, no port.
 */
import { isRecord } from '../../shared/reading/read.ts';
import {
  bodyOf,
  firstChildOf,
  focusedElementOf,
  intoView,
  isInPage,
  nextElementOf,
  parentOf,
  previousElementOf,
  rootOf,
} from './dom.ts';
import { createElementEdit } from './elementEdit.ts';
import { describeElement, factsOf, isOverlay, nearestSeenElement, sibling, visibleRect } from './elements.ts';
import { createOverlay } from './overlay.ts';

export interface SelectionIpc {
  on(channel: string, listener: (event: unknown, command: unknown) => void): unknown;
  send(channel: string, report: unknown): void;
}

const COMMANDS = 'previewSelection:command';
const REPORTS = 'previewSelection:event';
const SCROLL_EVERY_MS = 150;
const LISTENING = { capture: true } as const;

export function installVeskLiveSurfaceSelection(ipc: SelectionIpc): void {
  let enabled = false;
  let zh = false;
  let editing = false;
  let cursor: Element | null = null;
  let selected: Element | null = null;
  const overlay = createOverlay();
  const report = (type: string, value?: unknown) => ipc.send(REPORTS, value === undefined ? { type } : { type, value });
  const say = (chinese: string, english: string) => overlay.announce(zh ? chinese : english);
  const edit = createElementEdit({ selected: () => selected, say, changed: redraw });

  function redraw() {
    const isEdited = edit.element() !== null;
    overlay.draw({
      hovered: enabled && !editing && !isEdited ? cursor : null,
      selected: isEdited ? null : selected,
      isFaint: editing,
    });
  }

  const canPoint = (element: Element | null): element is Element =>
    element !== null && element !== rootOf() && !isOverlay(element);
  const focused = () => {
    const element = focusedElementOf();
    return element && element !== bodyOf() ? element : null;
  };

  function moveCursor(element: Element | null, isByKey = true) {
    if (!canPoint(element) || element === cursor) return;
    cursor = element;
    // What lies under the mouse is in sight, and must not run away from it.
    if (isByKey) intoView(element);
    redraw();
    overlay.announce(describeElement(element));
  }

  function choose(element: Element) {
    if (!canPoint(element)) return;
    const facts = factsOf(element);
    if (!facts) return say('这个元素不在可见区域内。', 'That element is not visible.');
    selected = element;
    redraw();
    say(`已选中 ${describeElement(element)}`, `Selected ${describeElement(element)}`);
    report('selection', facts);
  }

  function setEnabled(next: boolean) {
    if (next === enabled) return;
    enabled = next;
    if (enabled) {
      overlay.ensure();
      if (!cursor || !isInPage(cursor)) {
        const body = bodyOf();
        cursor = focused() ?? (body && nearestSeenElement(firstChildOf(body), nextElementOf));
      }
      say(
        '框选模式：Tab 或方向键移动，Enter 选中，Esc 退出。',
        'Selection mode: Tab or arrow keys to move, Enter to select, Escape to exit.',
      );
    }
    redraw();
  }

  const consume = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const elementOf = ({ target }: Event) => (target instanceof Element ? target : null);

  function onClick(event: Event) {
    consume(event);
    const element = elementOf(event);
    if (editing || !element) return;
    moveCursor(element, false);
    choose(element);
  }

  const STEPS: Readonly<Record<string, (from: Element) => Element | null>> = {
    ArrowUp: parentOf,
    ArrowDown: from => nearestSeenElement(firstChildOf(from), nextElementOf),
    ArrowRight: from => sibling(from, nextElementOf),
    ArrowLeft: from => sibling(from, previousElementOf),
  };

  function onKey(event: KeyboardEvent) {
    const { key } = event;
    if (key === 'Escape') {
      consume(event);
      setEnabled(false);
      return report('exit');
    }
    if (editing) return;
    const current = cursor && isInPage(cursor) ? cursor : (focused() ?? bodyOf());
    const step = Object.hasOwn(STEPS, key) ? STEPS[key] : undefined;
    if (!current || !(step || key === 'Enter' || key === ' ')) return;
    consume(event);
    if (step) moveCursor(step(current));
    else choose(current);
  }

  // From the first moment on, so that no listener of the page comes first and takes the click away.
  const listen = <Type extends keyof WindowEventMap>(type: Type, act: (event: WindowEventMap[Type]) => void) =>
    addEventListener(type, event => void (enabled && event.isTrusted && act(event)), LISTENING);
  listen('pointermove', event => editing || moveCursor(elementOf(event), false));
  listen('focusin', event => editing || moveCursor(elementOf(event)));
  listen('click', onClick);
  listen('auxclick', onClick);
  listen('keydown', onKey);

  let isRectDue = false;
  let isScrollDue = false;
  /** How far the page can be scrolled. */
  function ranges() {
    const root = rootOf();
    const [width, height] = root ? [root.scrollWidth, root.scrollHeight] : [0, 0];
    return { x: Math.max(0, width - innerWidth), y: Math.max(0, height - innerHeight) };
  }
  const ratio = (offset: number, range: number) => (range > 0 ? Math.min(1, Math.max(0, offset / range)) : 0);

  function reportRect() {
    isRectDue = false;
    const element = edit.element() ?? selected;
    if (element && isInPage(element)) report('selection.rect', visibleRect(element));
  }
  function onGeometryChange() {
    edit.follow();
    redraw();
    if ((edit.element() ?? selected) && !isRectDue) {
      isRectDue = true;
      requestAnimationFrame(reportRect);
    }
    if (isScrollDue) return;
    isScrollDue = true;
    setTimeout(() => {
      isScrollDue = false;
      const { x, y } = ranges();
      report('scroll', { x: ratio(scrollX, x), y: ratio(scrollY, y) });
    }, SCROLL_EVERY_MS);
  }
  addEventListener('scroll', onGeometryChange, { capture: true, passive: true });
  addEventListener('resize', onGeometryChange);

  const share = (value: unknown) => (Number.isFinite(value) ? Math.min(1, Math.max(0, value as number)) : 0);
  const commands: Readonly<Record<string, (command: Record<string, unknown>) => void>> = {
    select(command) {
      zh = command.zh === true;
      setEnabled(command.enabled === true);
    },
    clear() {
      selected = null;
      redraw();
      report('selection', null);
    },
    editing(command) {
      editing = command.active === true;
      redraw();
    },
    'scroll.restore'(command) {
      const { x, y } = ranges();
      scrollTo({ left: share(command.x) * x, top: share(command.y) * y, behavior: 'instant' });
    },
  };
  ipc.on(COMMANDS, (_event, command) => {
    if (!isRecord(command) || typeof command.type !== 'string') return;
    const { type } = command;
    if (type.startsWith('edit.')) report('edit.ack', edit.command(type, command));
    else if (Object.hasOwn(commands, type)) commands[type]!(command);
  });
}

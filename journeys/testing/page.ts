import { writeFileSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import type ProtocolMapping from 'devtools-protocol/types/protocol-mapping.js';
import { until } from '../../shared/testing/until.ts';
import type { Remote } from '../../stand-ins/electron/controlClient.ts';
import type { pageControl } from '../../stand-ins/electron/pageControl.ts';

type Commands = ProtocolMapping.Commands;
type PageControl = Remote<typeof pageControl>;

/** An element by CSS selector, or as a person with a screen reader finds it: by its role and its name. */
export type Target = string | { role: string; name?: string };

/** The browser keeps each element that was looked for until this group is let go. */
const LOOKED_AT = 'looked at';
const describe = (target: Target) => (typeof target === 'string' ? target : `${target.role} “${target.name ?? ''}”`);

interface ClickOptions {
  button?: 'left' | 'middle' | 'right';
  count?: number;
}
interface Point {
  x: number;
  y: number;
}
interface Place extends Point {
  /** A text field takes a press at any time. */
  isField: boolean;
  /** Of the element. */
  objectId: string;
}
/** What has come in the place of something that was pressed is seen before it is pressed, too. */
const SEES_AFTER_MS = 300;
const isBeside = (one: Point, other: Point) => Math.abs(one.x - other.x) < 150 && Math.abs(one.y - other.y) < 20;

/** A page of the application, as a person before it sees and uses it. */
export class Page {
  readonly id: number;
  readonly #control: PageControl;
  #pressed: Point | null = null;

  constructor(control: PageControl, id: number) {
    this.#control = control;
    this.id = id;
  }

  /** Speaks the browser's own protocol with this page. */
  protocol<C extends keyof Commands>(
    method: C,
    ...[params]: Commands[C]['paramsType']
  ): Promise<Commands[C]['returnType']> {
    return this.#control.protocol(this.id, method, params) as Promise<Commands[C]['returnType']>;
  }

  /** Runs a function in the page, with its own scripts. It may use nothing from outside itself but its arguments. */
  async evaluate<Args extends unknown[], Result>(
    work: (...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>> {
    const { result, exceptionDetails } = await this.protocol('Runtime.evaluate', {
      expression: `(${work})(...${JSON.stringify(args)})`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value as Awaited<Result>;
  }

  /** Waits until the function answers something true in the page, also over a reload, and gives that. */
  async waitFor<Args extends unknown[], Result>(
    condition: (...args: Args) => Result,
    ...args: Args
  ): Promise<NonNullable<Awaited<Result>>> {
    let last: unknown;
    return until(
      async () => {
        // biome-ignore lint/performance/useDomNodeTextContent: a person does not see hidden text.
        const shown = await this.evaluate(() => (document.querySelector('main') ?? document.body)?.innerText).catch(
          String,
        );
        return `${condition}${last ? `\n${last}` : ''}\nThe page shows:\n${shown}`;
      },
      // A page that just loads anew has no answer yet.
      () => this.evaluate(condition, ...args).catch((error: unknown) => void (last = error)),
    ) as Promise<NonNullable<Awaited<Result>>>;
  }

  /** Waits until the page shows this text. */
  async waitForText(text: string): Promise<void> {
    await until(
      async () => `“${text}” on the page. It shows:\n${await this.text()}`,
      async () => (await this.text().catch(() => '')).includes(text),
    );
  }

  /** The text as it is drawn, without what is hidden. */
  text(): Promise<string> {
    // biome-ignore lint/performance/useDomNodeTextContent: a person does not see hidden text.
    return this.evaluate(() => document.body?.innerText ?? '');
  }

  /**
   * Waits for a visible element that takes a click, stands still and is not covered, brings the pointer there, and clicks.
   * Where something else comes there in that moment, the click counts for nothing, and is made again.
   */
  async click(target: Target, options: ClickOptions = {}): Promise<void> {
    await until(
      async () => `A click on ${describe(target)}. The page shows:\n${await this.text()}`,
      async () => {
        const found = await this.#placeOf(target);
        if (!found) return false;
        await this.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', x: found.x, y: found.y });
        // It may have moved on the way; under the pointer it stays.
        const place = await this.#placeOf(target, 0);
        return place !== undefined && this.#press(place, options);
      },
    );
  }

  /** Types into the element that has the focus, or clicks the given one first. */
  async type(text: string, into?: Target): Promise<void> {
    if (into) await this.click(into);
    await this.#control.type(this.id, text);
  }

  /** `Enter`, `a`, `Control+Shift+K`. */
  press = (keys: string) => this.#control.press(this.id, keys);

  /** Gives files to a file input, as the system's own dialog does. The browser must be able to read them. */
  async chooseFiles(target: Target, files: string[]): Promise<void> {
    const objectId = await until(describe(target), () => this.#find(target));
    await this.protocol('DOM.setFileInputFiles', { files, objectId });
  }

  /** The bytes that its scripts hold once nothing is left to throw away. */
  async held(): Promise<number> {
    await this.protocol('Runtime.releaseObjectGroup', { objectGroup: LOOKED_AT });
    await this.protocol('HeapProfiler.collectGarbage');
    return (await this.protocol('Runtime.getHeapUsage')).usedSize;
  }

  /** How long the page works from now on, in milliseconds, without what it waits for a processor. */
  async countWork(): Promise<() => Promise<number>> {
    await this.protocol('Performance.enable', { timeDomain: 'threadTicks' });
    const soFar = async () => {
      const { metrics } = await this.protocol('Performance.getMetrics');
      return metrics.find(({ name }) => name === 'TaskDuration')!.value * 1_000;
    };
    const before = await soFar();
    return async () => (await soFar()) - before;
  }

  /** The page as it looks, as a PNG file. */
  async screenshot(file?: string): Promise<Buffer> {
    const { data } = await this.protocol('Page.captureScreenshot', { format: 'png' });
    const picture = Buffer.from(data, 'base64');
    if (file) writeFileSync(file, picture);
    return picture;
  }

  async #find(target: Target): Promise<string | undefined> {
    const { result: root } = await this.protocol('Runtime.evaluate', {
      expression: 'document',
      objectGroup: LOOKED_AT,
    });
    if (!root.objectId) return undefined;
    if (typeof target === 'string') {
      const { result } = await this.protocol('Runtime.callFunctionOn', {
        functionDeclaration: `function (selector) { return this.querySelector(selector) }`,
        objectId: root.objectId,
        objectGroup: LOOKED_AT,
        arguments: [{ value: target }],
      });
      return result.objectId;
    }
    const { nodes } = await this.protocol('Accessibility.queryAXTree', {
      objectId: root.objectId,
      role: target.role,
      ...(target.name !== undefined && { accessibleName: target.name }),
    });
    const backendNodeId = nodes.find(node => !node.ignored)?.backendDOMNodeId;
    if (backendNodeId === undefined) return undefined;
    return (await this.protocol('DOM.resolveNode', { backendNodeId, objectGroup: LOOKED_AT })).object.objectId;
  }

  /** False where the click would have met something else. */
  async #press({ isField, objectId, ...point }: Place, options: ClickOptions): Promise<boolean> {
    if (!isField && this.#pressed && isBeside(point, this.#pressed)) await pause(SEES_AFTER_MS);
    this.#pressed = point;
    const { result } = await this.protocol('Runtime.callFunctionOn', {
      functionDeclaration: String(function (this: Element) {
        const press = { isAstray: false, end: new AbortController() };
        let isBegun = false;
        const hear = (event: Event) => {
          const met = event.composedPath();
          const isMet = met.includes(this) || met.some(one => one instanceof HTMLLabelElement && one.control === this);
          if (!isBegun) press.isAstray = !isMet || this.ariaDisabled === 'true';
          isBegun = true;
          if (!press.isAstray) return;
          event.preventDefault();
          event.stopImmediatePropagation();
        };
        const options = { capture: true, signal: press.end.signal };
        for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'contextmenu'])
          addEventListener(type, hear, options);
        return press;
      }),
      objectId,
      objectGroup: LOOKED_AT,
    });
    await this.#control.click(this.id, { ...point, ...options });
    const isAstray = await this.protocol('Runtime.callFunctionOn', {
      functionDeclaration: String(function (this: { isAstray: boolean; end: AbortController }) {
        this.end.abort();
        return this.isAstray;
      }),
      objectId: result.objectId!,
      returnByValue: true,
    }).catch(() => null);
    // The page may have gone by this click.
    return isAstray?.result.value !== true;
  }

  async #placeOf(target: Target, stillForFrames = 2): Promise<Place | undefined> {
    const objectId = await this.#find(target).catch(() => undefined);
    if (!objectId) return undefined;
    const { result } = await this.protocol('Runtime.callFunctionOn', {
      functionDeclaration: String(async function (this: Element, frames: number) {
        this.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
        const before = this.getBoundingClientRect();
        // The first frame begins to draw what is there now, and the second one follows it: the browser knows it by then.
        for (let frame = 0; frame < frames; frame++) await new Promise(requestAnimationFrame);
        const now = this.getBoundingClientRect();
        if (now.x !== before.x || now.y !== before.y || now.width * now.height === 0) return null;
        // A link may go on in the next line.
        const { left, top, width, height } = this.getClientRects()[0] ?? now;
        const [x, y] = [left + width / 2, top + height / 2];
        const hit = document.elementFromPoint(x, y);
        if (!hit || !(this.contains(hit) || hit.closest('label')?.control === this)) return null;
        if (this.ariaDisabled === 'true') return null;
        return { x, y, isField: this.matches('input, textarea, [contenteditable]') };
      }),
      objectId,
      arguments: [{ value: stillForFrames }],
      awaitPromise: true,
      returnByValue: true,
    }).catch(() => ({ result: { value: undefined } }));
    return result.value ? { ...result.value, objectId } : undefined;
  }
}

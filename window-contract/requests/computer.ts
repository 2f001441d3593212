/** A page that uses this computer itself, in a session that the person allowed. */
import { idOrNull, recordOrNone, recordOrNull } from './arguments.ts';
import { type Refusal, request } from './request.ts';

export interface ComputerWindow {
  pid: number;
  windowId: number;
  appName: string | null;
  bundleId: string | null;
  title: string | null;
  frontmost: boolean;
}
type Done = { ok: boolean } | Refusal;

export const computerRequests = {
  'computer:start-session': request<[args?: { purpose?: string }], { sessionId: string } | Refusal>()(recordOrNone),
  'computer:stop-session': request<[sessionId: string], { stopped: boolean } | Refusal>()(idOrNull),

  'computer:click': request<[args: { x: number; y: number; button?: string; clickCount?: number }], Done>()(
    recordOrNull,
  ),
  'computer:type-text': request<[args: { text: string }], Done>()(recordOrNull),
  'computer:press-key': request<[args: { key?: string; keyCode?: number; modifiers?: string[] }], Done>()(recordOrNull),
  'computer:scroll': request<[args: { x: number; y: number; deltaX: number; deltaY: number }], Done>()(recordOrNull),
  'computer:focus-app': request<[args: { pid?: number; bundleId?: string }], Done>()(recordOrNull),
  'computer:focus-window': request<[args: { windowId: number }], Done>()(recordOrNull),
  /** With what has to be hidden painted over. */
  'computer:capture-frame': request<
    [args?: { displayId?: number }],
    { ok: true; image: string; width: number; height: number; maskApplied: boolean } | Refusal
  >()(recordOrNull),
  'computer:list-applications': request<
    [],
    { ok: true; applications: Pick<ComputerWindow, 'pid' | 'appName' | 'bundleId'>[] } | Refusal
  >()(),
  'computer:list-windows': request<[], { ok: true; windows: ComputerWindow[] } | Refusal>()(),
};

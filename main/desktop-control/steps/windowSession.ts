/** What a page of the window may do on the desktop, once the person allowed it a session. */

import { encodeBase64 } from '../../../shared/base64.ts';
import { messageOf } from '../../../shared/messageOf.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import type { ComputerWindow } from '../../../window-contract/requests/computer.ts';
import type { Refusal } from '../../../window-contract/requests/request.ts';
import {
  applyDesktopScreenshotFilter,
  noteDesktopScreenshotInput,
  prefetchDesktopScreenshotMask,
} from '../../shared/pictures/desktopScreenshotMask.ts';
import { recordOf } from '../companion/answers.ts';
import type { ComputerRendererGate } from '../companion/computerRendererGate.ts';
import type { ComputerService, SessionPage } from '../companion/computerService.ts';
import type { DesktopControlPlatform } from '../screen/desktopControlPlatform.ts';
import { requireScreenRecording } from './focusGuard.ts';

type Asking = { sender: SessionPage & { id: number } };

export function createWindowSession(of: {
  gate: ComputerRendererGate;
  computer: ComputerService;
  desktop: DesktopControlPlatform;
}) {
  const { gate, computer, desktop } = of;
  const { input } = desktop;
  const textOf = (value: unknown) => (typeof value === 'string' ? value : null);

  /** A failure is an answer: the page tells it to the person. */
  async function answered<Answer>(work: () => Promise<Answer>): Promise<Answer | Refusal> {
    try {
      return await work();
    } catch (error) {
      const code = error instanceof Error && 'code' in error ? String(error.code) : 'computer_failed';
      return { success: false, code, error: messageOf(error) };
    }
  }
  const doing = (act: () => Promise<boolean>) =>
    answered(async () => {
      noteDesktopScreenshotInput();
      return { ok: await act() };
    });

  async function windows(): Promise<ComputerWindow[]> {
    const { windows: listed } = recordOf(await input.desktopHelper('windows-list', {}));
    return (Array.isArray(listed) ? listed : []).filter(isRecord).map(one => ({
      pid: Number(one['pid']),
      windowId: Number(one['windowId']),
      appName: textOf(one['appName']),
      bundleId: textOf(one['bundleId']),
      title: textOf(one['title']),
      frontmost: one['frontmost'] === true,
    }));
  }
  const focus = (isMeant: (window: ComputerWindow) => boolean) =>
    doing(async () => {
      const window = (await windows()).find(isMeant);
      if (!window) return false;
      const { pid, windowId } = window;
      return recordOf(await input.desktopHelper('window-op', { pid, windowId, op: 'focus' }))['ok'] === true;
    });

  return {
    'computer:start-session': (event: Asking, { purpose }: { purpose?: string }) =>
      gate.startSession(event, purpose, () => computer.startSession(event.sender, { purpose: purpose ?? null })),
    'computer:stop-session': (_: unknown, sessionId: string) => {
      const stopped = computer.stopSession(sessionId);
      gate.stopped(sessionId);
      return { stopped };
    },
    'computer:click': gate.gated('computer:click', (args: Parameters<typeof input.click>[0]) =>
      doing(() => input.click(args)),
    ),
    'computer:type-text': gate.gated('computer:type-text', ({ text }: { text: string }) =>
      doing(() => input.typeText(text)),
    ),
    'computer:press-key': gate.gated('computer:press-key', (args: Parameters<typeof input.pressKey>[0]) =>
      doing(() => input.pressKey(args)),
    ),
    'computer:scroll': gate.gated('computer:scroll', (args: Parameters<typeof input.scroll>[0]) =>
      doing(() => input.scroll(args)),
    ),
    'computer:focus-app': gate.gated('computer:focus-app', ({ pid, bundleId }: { pid?: number; bundleId?: string }) =>
      focus(window => (pid === undefined ? window.bundleId === bundleId : window.pid === pid)),
    ),
    'computer:focus-window': gate.gated('computer:focus-window', ({ windowId }: { windowId: number }) =>
      focus(window => window.windowId === windowId),
    ),
    'computer:capture-frame': gate.gated('computer:capture-frame', ({ displayId }: { displayId?: number }) =>
      answered(async () => {
        requireScreenRecording({ platform: desktop });
        const hiddenThen = prefetchDesktopScreenshotMask();
        const taken = await desktop.captureScreen(displayId);
        const masked = await applyDesktopScreenshotFilter(
          { ...taken, hiddenThen },
          { ...(displayId !== undefined && { displayId }) },
        );
        const { bytes, mimeType, maskApplied } = masked ?? { ...taken, maskApplied: false };
        const image = `data:${mimeType};base64,${encodeBase64(bytes)}`;
        return { ok: true as const, image, width: taken.width, height: taken.height, maskApplied };
      }),
    ),
    'computer:list-applications': gate.gated('computer:list-applications', () =>
      answered(async () => {
        const apps = new Map((await windows()).map(({ pid, appName, bundleId }) => [pid, { pid, appName, bundleId }]));
        return { ok: true as const, applications: [...apps.values()] };
      }),
    ),
    'computer:list-windows': gate.gated('computer:list-windows', () =>
      answered(async () => ({ ok: true as const, windows: await windows() })),
    ),
  };
}

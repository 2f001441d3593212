import { statfsSync } from 'node:fs';
import { arch, cpus, release, totalmem } from 'node:os';
import { app, screen } from 'electron';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { notifications } from '../../shared/processWide.wiring.ts';
import { createDesktopAppScriptExtension } from './appScriptStep.ts';
import { createDesktopCommandExtension } from './commandStep.ts';
import type { DesktopControlExtension } from './controlExtension.ts';
import { createDesktopNotifyExtension, createDesktopSystemInfoExtension } from './deviceTools.ts';

/** Of the Local Runner. Its failures carry a code. */
export interface StepKindsHub {
  runHostCommand(request: JsonRecord): Promise<unknown>;
  stopHostCommand(taskRunId: string): void;
  runAppScript(params: JsonRecord): Promise<unknown>;
  rootIdForProject(projectId: string): string | null;
  /** Whether it asks for an administrator itself. */
  asksForAdministrator(): boolean;
  isAppScriptOn(): boolean;
}

function diskOfHome() {
  try {
    const { bsize, blocks, bavail } = statfsSync(app.getPath('home'));
    return { totalBytes: bsize * blocks, freeBytes: bsize * bavail };
  } catch {
    return null;
  }
}

/** The kinds of desktop steps that need neither the screen nor the companion. */
export const openDesktopStepKinds = (runner: StepKindsHub): readonly DesktopControlExtension[] => [
  createDesktopCommandExtension({
    runnerExecute: runner.runHostCommand,
    runnerStop: runner.stopHostCommand,
    rootIdForProject: runner.rootIdForProject,
    asksForAdministrator: runner.asksForAdministrator,
  }),
  createDesktopAppScriptExtension({
    isSwitchedOn: runner.isAppScriptOn,
    runAppScript: runner.runAppScript,
    runnerStop: runner.stopHostCommand,
  }),
  createDesktopNotifyExtension({
    supported: notifications.supported,
    show: (title, body) => notifications.show({ title, body }),
  }),
  createDesktopSystemInfoExtension({
    cpus,
    arch,
    totalMemoryBytes: totalmem,
    disk: diskOfHome,
    // Only Electron knows the version that people see.
    osVersion: () => process.getSystemVersion?.() ?? release(),
    locale: () => app.getSystemLocale(),
    timeZone: () => Intl.DateTimeFormat().resolvedOptions().timeZone,
    appVersion: () => app.getVersion(),
    displays: () => screen.getAllDisplays().map(({ size, scaleFactor }) => ({ ...size, scaleFactor })),
  }),
];

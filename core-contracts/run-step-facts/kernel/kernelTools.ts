/** What a tool of the agent kernel reports of the files it inspected and of the programs that it missed. */
import { ID_FORMS } from '../../ids.ts';

/** The name of a tool, as its calls carry it. */
export const KERNEL_TOOL_NAME = ID_FORMS.tool;

/** A Local Runner with this feature reports such facts. */
export const ASSISTANT_RUN_KERNEL_TOOL_FACTS_RUNNER_FEATURE = 'kernel_tool_facts';

export const ASSISTANT_RUN_KERNEL_TOOL_FACTS_LIMITS = Object.freeze({
  fileName: 255,
  architectures: 8,
  architecture: 32,
  identifier: 300,
  teamId: 64,
  authorities: 8,
  authority: 200,
  reportPath: 512,
  message: 300,
  missing: 16,
  dependencyName: 80,
  installHint: 300,
});
export const KERNEL_TOOL_FACT_COUNT_MAX = 1_000_000;

export const ASSISTANT_RUN_BINARY_FACT_STATES = Object.freeze([
  'ok',
  'not_macho',
  'needs_dependency',
  'error',
] as const);
export const ASSISTANT_RUN_BINARY_FILE_KINDS = Object.freeze(['macho', 'fat', 'archive', 'other'] as const);
/** The copy of an inspected file is the file, or what a universal binary holds for one architecture. */
export const ASSISTANT_RUN_BINARY_ATTACHMENT_PARTS = ['whole', 'slice'] as const;

export const BINARY_ARCHITECTURE = /^[A-Za-z0-9_]+$/;
export const BINARY_REASON_CODE = /^[a-z][a-z0-9_]{0,63}$/;
export const MISSING_PROGRAM = /^[A-Za-z0-9][A-Za-z0-9 ._+@/-]*$/;
